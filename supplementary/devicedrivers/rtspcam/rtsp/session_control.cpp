#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <tuple>

namespace {

enum Status { Ok = 200, Unauthorized = 401, Forbidden = 403 };

[[noreturn]] void raiseRefusal(const char* failure, const RtspParser& answer) {
    const std::string text = failure + answer.reasonPhrase().toStdString();
    Common::report(Common::Log::Error, text);
    if (answer.statusCode() == Unauthorized || answer.statusCode() == Forbidden)
        throw AccessRefused("wrong user name or password", __FILE__, __LINE__);
    Common::raiseUnlogged(text);
}

QByteArray transportHeader(int clientPort) {
    const QByteArray port = QByteArray::number(clientPort);
    return "RTP/AVP;unicast;client_port=" + port + '-' + port;
}

/// The two parameter sets in a stream's description, as records store them; both or none.
std::pair<QByteArray, QByteArray> parseSpropParameterSets(const QByteArray& description) {
    const QByteArray name = "sprop-parameter-sets=";
    const int start = description.indexOf(name);
    if (start < 0)
        return {};
    const auto setAt = [&](int begin) {
        int end = begin;
        while (end < description.size() && !std::strchr(";, \r\n", description[end]))
            ++end;
        return description.mid(begin, end - begin);
    };
    const int firstStart = start + name.size();
    const QByteArray first = setAt(firstStart), second = setAt(firstStart + first.size() + 1);
    if (description.mid(firstStart + first.size(), 1) != "," || first.isEmpty() || second.isEmpty())
        return {};
    return {first + '\0', second + '\0'};
}

/// The value of an item of a Transport header, up to a port range's dash.
std::optional<QByteArray> transportItem(const QList<QByteArray>& items, const QByteArray& name) {
    for (const QByteArray& item : items)
        if (item.trimmed().toLower().startsWith(name + '='))
            return item.trimmed().mid(name.size() + 1);
    return {};
}

int portOf(const std::optional<QByteArray>& range) {
    const int port = range ? range->split('-').first().toInt() : 0;
    return port > 0 && port <= 0xFFFF ? port : 0;
}

} // namespace

/// A request that is refused goes out once more, with the credentials that the refusal asks for.
RtspParser SessionControl::requestOnce(const RtspRequest& request) {
    const RtspParser answer = sendRtspRequest(m_connection, request);
    if (answer.statusCode() == Ok)
        return answer;
    RtspRequest authorized = request;
    addAuthorization(authorized, m_url.user, m_url.password, answer);
    return sendRtspRequest(m_connection, authorized);
}

RtspParser SessionControl::request(const RtspRequest& request, const char* failure) {
    const RtspParser answer = requestOnce(request);
    if (answer.statusCode() != Ok)
        raiseRefusal(failure, answer);
    return answer;
}

std::vector<SessionControl::Track> SessionControl::tracksOf(const RtspParser& description) {
    std::vector<Track> tracks;
    for (const RtspParser::SdpLine& line : description.sdp()) {
        if (line.type == 'm') {
            const QList<QByteArray> fields = line.value.split(' ');
            const int type = fields.last().toInt();
            const bool isKnown = (type >= 96 && type <= 127) || type == Rtp::jpegPayloadType;
            tracks.push_back(
                {.isVideo = fields.first().contains("video"), .payloadType = isKnown ? type : 0});
        } else if (!tracks.empty() && line.attribute == "control") {
            tracks.back().control = line.value;
        } else if (!tracks.empty() && line.attribute == "rtpmap") {
            tracks.back().encoding = line.value.mid(line.value.indexOf(' ') + 1).split('/').first().toUpper();
        }
    }

    // Some cameras give their picture another name. Their sound isn't wanted where there is one.
    const bool hasVideo = std::any_of(tracks.begin(), tracks.end(), [](const Track& t) { return t.isVideo; });
    if (hasVideo || tracks.size() > 1)
        std::erase_if(tracks, [=](const Track& track) {
            return hasVideo ? !track.isVideo : !track.control.contains("cam");
        });
    return tracks;
}

void SessionControl::describeAndSetup(int clientPort) {
    const RtspParser description = request({"DESCRIBE", m_url.url}, "Describe request failed: ");
    std::tie(m_stream.partA, m_stream.partB) = parseSpropParameterSets(description.body());

    constexpr char failure[] = "Setup request failed: ";
    const QByteArray base = m_url.withoutPort();
    std::optional<RtspParser> refusal;
    std::string reason = "the camera offers no video";
    for (const Track& track : tracksOf(description)) {
        if (!track.encoding.isEmpty() && track.encoding != "H264" && track.encoding != "JPEG") {
            reason = "the camera is set to " + track.encoding.toStdString() + ", not to H.264 or JPEG";
            continue;
        }
        const QByteArray url = track.control.contains("rtsp://") ? track.control
                               : track.control.isEmpty()
                                   ? base
                                   : base + (base.endsWith('/') ? "" : "/") + track.control;
        const RtspParser answer = requestOnce(
            {"SETUP", url, {{"Accept-Ranges", "npt"}, {"Transport", transportHeader(clientPort)}}});
        if (answer.statusCode() == Ok) {
            readTransport(answer.header("Transport"));
            m_session = answer.session();
            m_stream.payloadType = track.payloadType;
            return;
        }
        refusal = answer;
    }
    if (refusal)
        raiseRefusal(failure, *refusal);
    Common::raise(failure + reason);
}

void SessionControl::readTransport(const QByteArray& transport) {
    const QList<QByteArray> items = transport.split(';');
    const int serverPort = portOf(transportItem(items, "server_port"));
    m_transport = {.sender = m_connection.address(),
                   .group = {},
                   .clientPort = portOf(transportItem(items, "client_port"))};
    if (m_transport.clientPort == 0)
        m_transport.clientPort = serverPort;

    const QHostAddress source(QString::fromLatin1(transportItem(items, "source").value_or("")));
    if (source.protocol() == QAbstractSocket::IPv4Protocol)
        m_transport.sender = source;
    if (items.contains("multicast") && !items.contains("unicast")) {
        m_transport.group =
            QHostAddress(QString::fromLatin1(transportItem(items, "destination").value_or("")));
        if (!m_transport.group.isMulticast())
            Common::raise("Invalid transport specification: optAddress = 0");
    }
    if (m_transport.clientPort == 0)
        Common::raise("Invalid transport specification: optPort = 0");
    if (serverPort == 0)
        Common::raise("Invalid transport specification: optServerPort = 0");
}

void SessionControl::playStream() {
    request({"PLAY", m_url.withoutPort(), {{"Session", m_session}, {"Range", "npt=0.000-"}}},
            "Play request failed: ");
}

void SessionControl::renewStream() {
    request({"OPTIONS", m_url.url, {{"Session", m_session}}}, "Renew Stream request failed: ");
}

void SessionControl::teardownStream() {
    if (m_session.isEmpty())
        return;
    request({"TEARDOWN", m_url.url, {{"Session", m_session}}}, "Teardown request failed: ");
}
