#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <vector>

/// The UDP port at which a camera's stream arrives.
class StreamPort {
public:
    /// Uses the first free port, starting at `first`. Throws an exception if there is none.
    explicit StreamPort(int first);
    StreamPort(const StreamPort&) = delete;
    StreamPort& operator=(const StreamPort&) = delete;
    ~StreamPort();

    int number() const { return m_number; }
    /// Starts receiving a stream. Throws an exception if its port is in use or its multicast group can't be
    /// joined. Returns the SSRCs of packets that were received at this port before.
    std::set<std::uint32_t> listenTo(const RtspTransport& transport);
    /// Sends an empty RTP packet to the port from which the camera will send its pictures. Firewalls and
    /// routers then treat the pictures as replies and let them in. Call this after `listenTo`.
    void openFirewalls() const;
    /// Sends an RTCP packet about the stream to the camera.
    void sendReport(const QByteArray& report) const;

    struct Received {
        std::size_t size;
        /// The sender's port.
        int port;
    };
    /// Returns the next datagram from the camera, or nothing if none arrives in time.
    std::optional<Received> receive(std::span<std::uint8_t> datagram, std::chrono::milliseconds timeout);

private:
    bool bind(int number);
    /// Sends `datagram` to the camera's port `m_cameraPort` + `portOffset`, unless `m_cameraPort` is 0.
    /// Errors are ignored, because the stream may work without this datagram.
    void sendToCamera(int portOffset, std::span<const std::uint8_t> datagram) const;

    int m_handle = -1;
    int m_number = 0;
    std::vector<std::uint32_t> m_senders;
    /// Port from which the camera sends its pictures. 0 if it is unknown, and for multicast streams.
    int m_cameraPort = 0;
};
