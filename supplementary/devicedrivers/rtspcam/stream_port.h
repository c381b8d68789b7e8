#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <vector>

/// The port at which a camera's stream arrives.
class StreamPort {
public:
    /// The first free one from there on. Raises when there is none.
    explicit StreamPort(int first);
    StreamPort(const StreamPort&) = delete;
    StreamPort& operator=(const StreamPort&) = delete;
    ~StreamPort();

    int number() const { return m_number; }
    /// Hears this stream from now on; raises when its port is taken. Gives the sources that the camera
    /// has sent there before.
    std::set<std::uint32_t> listenTo(const RtspTransport& transport);

    struct Received {
        std::size_t size;
        /// The sender's.
        int port;
    };
    /// The next datagram that comes from the camera; nothing: none came in time.
    std::optional<Received> receive(std::span<std::uint8_t> datagram, std::chrono::milliseconds longest);

private:
    bool bind(int number);

    int m_handle = -1;
    int m_number = 0;
    std::vector<std::uint32_t> m_senders;
};
