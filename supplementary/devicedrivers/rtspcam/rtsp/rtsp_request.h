#pragma once

#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_parser.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/tcp_socket.h"

#include <utility>
#include <vector>

/// A request to a camera. It can be sent several times, and has a new number each time.
struct RtspRequest {
    QByteArray method;
    QByteArray url;
    std::vector<std::pair<QByteArray, QByteArray>> headers = {};

    void addHeader(const QByteArray& name, const QByteArray& value) { headers.emplace_back(name, value); }
    /// Returns the complete message. Uses the next sequence number of the process.
    QByteArray finish() const;
};

/// The name by which the program identifies itself to cameras.
inline constexpr char rtspClientName[] = "Ventrock";

/// Sends a request and returns the camera's reply, even if that is an error. Throws if the camera can't be
/// reached or doesn't reply in time.
///
/// `unanswered` holds the numbers of the requests that have timed out since the camera's latest reply. This
/// function updates the list, and skips late replies to these requests.
RtspParser sendRtspRequest(Common::TcpSocket& connection, const RtspRequest& request,
                           std::vector<int>& unanswered);
