#pragma once

#include "common/system/general_exception.h"
#include "supplementary/devicedrivers/rtspcam/camera_url.h"
#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"

#include <QHostAddress>
#include <QList>

#include <optional>
#include <vector>

/// Thrown if the camera denies access, for example because the password is wrong. Don't try again
/// immediately, because the camera may lock the account after a few attempts.
class AccessDenied : public Common::GeneralException {
public:
    using GeneralException::GeneralException;
};

/// How a camera sends its stream.
struct RtspTransport {
    /// Addresses from which the packets may come: the camera's address as known to this computer, and as
    /// known to the camera. They differ if the camera is behind a router.
    QList<QHostAddress> senders;
    /// The port from which the camera sends its pictures, or 0 if the camera doesn't specify it.
    int serverPort = 0;
    /// The number in all packets of the stream, if the camera specifies it.
    std::optional<std::uint32_t> ssrc = {};
    /// The multicast group to which the stream is sent; null for other streams.
    QHostAddress group = {};
    int clientPort = 0;
};

/// Sets up and controls a camera's stream over the control connection. Throws an exception if the camera
/// rejects a request.
class SessionControl {
public:
    SessionControl(const CameraUrl& url, Common::TcpSocket& connection)
        : m_url(url), m_credentials{url.user, url.password}, m_connection(connection) {}

    /// Sets up a stream to `clientPort`, unless the camera specifies another port. `previousSession` is an
    /// earlier session whose connection was lost, or empty. It is ended before the new stream is set up,
    /// because the camera may still be sending the old one.
    void describeAndSetup(int clientPort, QByteArray previousSession = {});
    void playStream();
    /// Keeps the camera from ending the session. Some cameras require a GET_PARAMETER request for this.
    /// Others reject this request, or even close the connection. So it isn't sent again after
    /// `parameterTrials` failures in a row. Start with 1. Once the camera has accepted the request, this
    /// function sets 2, because a later failure may just mean that the camera was off for a while.
    void renewStream(int& parameterTrials);
    void teardownStream();

    /// Empty before the session begins and after it has ended.
    const QByteArray& session() const { return m_session; }
    const RtspTransport& transport() const { return m_transport; }
    const Rtp::StreamDescription& stream() const { return m_stream; }

private:
    /// A part of the stream, such as its video or its sound, as described by the camera.
    struct Track {
        bool isVideo;
        /// Payload types that the packets may have, with the names of their encodings, such as "H264".
        std::vector<std::pair<int, QByteArray>> types = {};
        QByteArray control = {};
        /// The parameters of all encodings.
        QByteArray parameters = {};
    };

    RtspParser request(const RtspRequest& request, const char* failure);
    RtspParser requestOnce(const RtspRequest& request);
    static std::vector<Track> tracksOf(const RtspParser& description);
    void endPreviousSession(const QByteArray& session);
    /// Closes the control connection. The next request opens a new one, where no late replies can arrive.
    void disconnect();
    /// Reads the Transport header of the reply to SETUP. `requestedPort` is the port that was requested for a
    /// unicast stream; the camera may name another one.
    void readTransport(const QByteArray& transport, int requestedPort);

    /// Returns the URL for controlling the session. Uses `own` if the camera hasn't specified one.
    QByteArray controlUrl(const QByteArray& own) const { return m_base.isEmpty() ? own : m_base; }

    const CameraUrl m_url;
    RtspCredentials m_credentials;
    /// The stream's URL as specified by the camera, or empty.
    QByteArray m_base;
    Common::TcpSocket& m_connection;
    /// Numbers of the requests that have timed out since the camera's latest reply.
    std::vector<int> m_unanswered;
    /// The camera has replied to a keep-alive request of this session, even if only with an error.
    bool m_respondsToKeepAlive = false;
    QByteArray m_session;
    RtspTransport m_transport;
    Rtp::StreamDescription m_stream{};
};
