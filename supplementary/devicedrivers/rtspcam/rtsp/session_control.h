#pragma once

#include "common/system/general_exception.h"
#include "supplementary/devicedrivers/rtspcam/camera_url.h"
#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"

#include <QHostAddress>
#include <QList>

#include <optional>
#include <vector>

/// A camera's refusal of the user's name or password: it may lock the account after a few of them.
class AccessDenied : public Common::GeneralException {
public:
    using GeneralException::GeneralException;
};

/// How a camera sends its stream.
struct RtspTransport {
    /// Where its packets come from: the camera's address as we know it, and as the camera knows it.
    /// Behind a router these differ.
    QList<QHostAddress> senders;
    /// 0 where the camera doesn't name it.
    int serverPort = 0;
    /// The number that all its packets carry, where the camera names it.
    std::optional<std::uint32_t> ssrc = {};
    /// Null unless the stream goes to a group.
    QHostAddress group = {};
    int clientPort = 0;
};

/// What is agreed with a camera about its stream, over its control connection. Raises what the
/// camera refuses.
class SessionControl {
public:
    SessionControl(const CameraUrl& url, Common::TcpSocket& connection)
        : m_url(url), m_credentials{url.user, url.password}, m_connection(connection) {}

    /// The stream will come to the port, unless the camera names another one. It may still have a session of
    /// ours whose connection was lost, and send that stream as well: this one is ended first.
    void describeAndSetup(int clientPort, QByteArray previousSession = {});
    void playStream();
    /// Keeps the session from being ended for lack of interest. Some cameras only count GET_PARAMETER as
    /// such, others refuse it, or even end the connection: after `parameterTrials` failures in a row, 1 at
    /// first, they aren't asked again. One that has taken it gets 2, as it may have been off.
    void renewStream(int& parameterTrials);
    void teardownStream();

    /// Empty before there is one, and when it was ended.
    const QByteArray& session() const { return m_session; }
    const RtspTransport& transport() const { return m_transport; }
    const Rtp::StreamDescription& stream() const { return m_stream; }

private:
    /// What the description says of one part of the stream, as its pictures or its sound.
    struct Track {
        bool isVideo;
        /// The numbers that its packets may have, with the names of their encodings, "H264".
        std::vector<std::pair<int, QByteArray>> types = {};
        QByteArray control = {};
        /// Of all its encodings.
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

    /// Where the session is controlled; `own` stands in for an address that the camera hasn't named.
    QByteArray controlUrl(const QByteArray& own) const { return m_base.isEmpty() ? own : m_base; }

    const CameraUrl m_url;
    RtspCredentials m_credentials;
    /// As the camera calls its stream.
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
