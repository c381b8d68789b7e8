#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_parser.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/tcp_socket.h"

#include <utility>
#include <vector>

/// A request to a camera. It may be sent again, each time under a number of its own.
struct RtspRequest {
    QByteArray method;
    QByteArray url;
    std::vector<std::pair<QByteArray, QByteArray>> headers = {};

    void addHeader(const QByteArray& name, const QByteArray& value) { headers.emplace_back(name, value); }
    /// All of it, as it is sent; takes the next number of the process.
    QByteArray finish() const;
};

/// What we call ourselves.
inline constexpr char rtspClientName[] = "Ventrock";

/// Sends a request and returns the camera's reply, even if that is an error. Throws if the camera can't be
/// reached or doesn't reply in time.
///
/// `lastUnanswered` is the number of the latest request to this camera without a reply in time, or -1. This
/// function updates it, and skips late replies to that request and earlier ones.
RtspParser sendRtspRequest(Common::TcpSocket& connection, const RtspRequest& request, int& lastUnanswered);
