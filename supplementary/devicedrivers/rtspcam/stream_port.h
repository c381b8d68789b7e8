#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include <chrono>
#include <optional>
#include <span>

/// The port at which a camera's stream arrives.
class StreamPort {
public:
    /// The first free one from there on. Raises when there is none.
    explicit StreamPort(int first);
    StreamPort(const StreamPort&) = delete;
    StreamPort& operator=(const StreamPort&) = delete;
    ~StreamPort();

    int number() const { return m_number; }
    /// Hears this stream from now on; raises when its port is taken.
    void listenTo(const RtspTransport& transport);

    /// The size of the next datagram that comes from the stream's sender; nothing: none came in time.
    std::optional<std::size_t> receive(std::span<std::uint8_t> datagram, std::chrono::milliseconds longest);

private:
    bool bind(int number);

    int m_handle = -1;
    int m_number = 0;
    std::uint32_t m_sender = 0;
};
