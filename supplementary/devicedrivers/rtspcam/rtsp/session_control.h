#pragma once

#include "common/system/general_exception.h"
#include "supplementary/devicedrivers/rtspcam/camera_url.h"
#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

/// A camera's refusal of the user's name or password: it may lock the account after a few of them.
class AccessRefused : public Common::GeneralException {
public:
    using GeneralException::GeneralException;
};

/// How a camera sends its stream.
struct RtspTransport {
    /// Whose packets are the stream's.
    QHostAddress sender;
    /// Null unless the stream goes to a group.
    QHostAddress group;
    int clientPort = 0;
};

/// What is agreed with a camera about its stream, over its control connection. Raises what the
/// camera refuses.
class SessionControl {
public:
    SessionControl(const CameraUrl& url, Common::TcpSocket& connection)
        : m_url(url), m_connection(connection) {}

    /// The stream will come to the port, unless the camera names another one.
    void describeAndSetup(int clientPort);
    void playStream();
    /// Keeps the session from being ended for lack of interest.
    void renewStream();
    void teardownStream();

    const RtspTransport& transport() const { return m_transport; }
    const Rtp::Stream& stream() const { return m_stream; }

private:
    struct Track {
        bool isVideo;
        int payloadType;
        QByteArray control = {};
        /// "H264", where the camera names it.
        QByteArray encoding = {};
    };

    RtspParser request(const RtspRequest& request, const char* failure);
    RtspParser requestOnce(const RtspRequest& request);
    static std::vector<Track> tracksOf(const RtspParser& description);
    void readTransport(const QByteArray& transport);

    const CameraUrl m_url;
    Common::TcpSocket& m_connection;
    QByteArray m_session;
    RtspTransport m_transport;
    Rtp::Stream m_stream{};
};
