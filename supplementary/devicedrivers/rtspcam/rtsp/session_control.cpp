#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"

#include "common/system/raise.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <utility>

namespace {

enum Status {
    Ok = 200,
    Unauthorized = 401,
    Forbidden = 403,
    SessionNotFound = 454,
    UnsupportedTransport = 461,
};

[[noreturn]] void raiseRequestError(const char* failure, const RtspParser& response) {
    const std::string text = failure + response.reasonPhrase().toStdString();
    Common::report(Common::Log::Error, text);
    if (response.statusCode() == Unauthorized || response.statusCode() == Forbidden) {
        const std::string algorithm = unknownAlgorithm(response).toStdString();
        std::string reason = "wrong user name or password";
        if (!algorithm.empty())
            reason =
                "the camera wants the password by \"" + algorithm +
                "\", which Ostrel doesn't know. Set its authentication to \"Digest\" with MD5 or SHA-256";
        else if (response.statusCode() == Forbidden)
            reason =
                "the camera refuses access. Either too many programs are showing its pictures (close one "
                "and wait a minute), or the user name or password is wrong";
        throw AccessDenied(reason, __FILE__, __LINE__);
    }
    Common::raiseUnlogged(text);
}

/// Returns the encoding that a payload type has in every stream. Returns an empty array if the type is
/// defined in the stream's description.
QByteArray fixedEncoding(int payloadType) {
    static const std::map<int, const char*> encodings{
        {Rtp::jpegPayloadType, "JPEG"}, {31, "H261"}, {32, "MPV"}, {33, "MP2T"}, {34, "H263"}};
    const auto found = encodings.find(payloadType);
    return found == encodings.end() ? "" : found->second;
}

QByteArray transportHeader(int clientPort) {
    const QByteArray port = QByteArray::number(clientPort);
    return "RTP/AVP;unicast;client_port=" + port + '-' + port;
}

/// Returns the sequence parameter set and the picture parameter sets from a stream's description, in the
/// format of records. If one of them is missing, both are empty.
std::pair<QByteArray, QByteArray> parseSpropParameterSets(const QByteArray& description) {
    const QByteArray name = "sprop-parameter-sets=";
    const int start = description.indexOf(name);
    if (start < 0)
        return {};
    const QByteArray text = description.mid(start + name.size());
    QList<QByteArray> sets = text.left(int(std::strcspn(text, "; \r\n"))).split(',');
    sets.removeAll("");
    if (sets.size() < 2)
        return {};
    const QByteArray first = sets.takeFirst();
    QByteArray others = sets.takeFirst();
    for (const QByteArray& another : sets)
        others =
            (QByteArray::fromBase64(others) + QByteArray("\0\0\0\1", 4) + QByteArray::fromBase64(another))
                .toBase64();
    return {first + '\0', others + '\0'};
}

/// Returns the value of the "a=control" line for the complete session, or an empty string.
QByteArray sessionControlLine(const RtspParser& description) {
    for (const RtspParser::SdpLine& line : description.sdp()) {
        if (line.type == 'm') // from here on, the lines belong to a single track
            break;
        if (line.attribute == "control")
            return line.value;
    }
    return {};
}

/// Returns the value of an item in a Transport header.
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

/// If the camera rejects the request, sends it again with the credentials that the camera requires.
RtspParser SessionControl::requestOnce(const RtspRequest& request) {
    const RtspParser response = sendRtspRequest(m_connection, request, m_unanswered);
    if (response.statusCode() == Ok)
        return response;
    RtspRequest authorized = request;
    addAuthorization(authorized, m_credentials, response);
    return sendRtspRequest(m_connection, authorized, m_unanswered);
}

RtspParser SessionControl::request(const RtspRequest& request, const char* failure) {
    const RtspParser response = requestOnce(request);
    if (response.statusCode() != Ok)
        raiseRequestError(failure, response);
    return response;
}

std::vector<SessionControl::Track> SessionControl::tracksOf(const RtspParser& description) {
    std::vector<Track> tracks;
    for (const RtspParser::SdpLine& line : description.sdp()) {
        const QList<QByteArray> fields = line.value.simplified().split(' ');
        if (line.type == 'm') {
            tracks.push_back({.isVideo = fields.first().contains("video")});
            for (const QByteArray& type : fields.mid(3))
                tracks.back().types.emplace_back(type.toInt(), fixedEncoding(type.toInt()));
        } else if (tracks.empty()) {
            continue;
        } else if (line.attribute == "control") {
            tracks.back().control = line.value;
        } else if (line.attribute == "rtpmap") {
            for (auto& [type, encoding] : tracks.back().types)
                if (type == fields.first().toInt())
                    encoding = fields.last().split('/').first().toUpper();
        } else if (line.attribute == "fmtp") {
            tracks.back().parameters += line.value + '\n';
        }
    }

    // Only the video is needed, not the sound. Some cameras don't label their video as such. If they have
    // several tracks, use those with "cam" in their address.
    const bool hasVideo = std::any_of(tracks.begin(), tracks.end(), [](const Track& t) { return t.isVideo; });
    if (hasVideo || tracks.size() > 1)
        std::erase_if(tracks, [=](const Track& track) {
            return hasVideo ? !track.isVideo : !track.control.contains("cam");
        });
    return tracks;
}

void SessionControl::describeAndSetup(int clientPort, QByteArray previousSession) {
    const RtspRequest describeRequest{"DESCRIBE", m_url.url, {{"Accept", "application/sdp"}}};
    RtspParser description = requestOnce(describeRequest);
    if (!previousSession.isEmpty() && description.statusCode() / 100 == 5) {
        // Some cameras reject all clients as long as the previous session exists.
        endPreviousSession(std::exchange(previousSession, {}));
        description = requestOnce(describeRequest);
    }
    if (description.statusCode() != Ok)
        raiseRequestError("Describe request failed: ", description);
    // If the camera gives its stream several addresses, the last one in this list takes precedence.
    for (const QByteArray& base :
         {description.optionalHeader("Content-Location"), description.optionalHeader("Content-Base"),
          sessionControlLine(description)})
        if (base.toLower().startsWith("rtsp://"))
            m_base = base;
    if (!previousSession.isEmpty())
        endPreviousSession(previousSession);

    constexpr char failure[] = "Setup request failed: ";
    const QByteArray base = controlUrl(m_url.withoutPort());
    std::optional<RtspParser> errorResponse;
    std::string reason = "the camera offers no video";
    for (const Track& track : tracksOf(description)) {
        // If the camera doesn't name the encoding, it is H.264.
        const auto type = std::ranges::find_if(track.types, [](const auto& candidate) {
            return candidate.second.isEmpty() || candidate.second == "H264" || candidate.second == "JPEG";
        });
        if (type == track.types.end()) {
            if (!track.types.empty())
                reason = "the camera is set to " + track.types.front().second.toStdString() +
                         ", not to H.264 or JPEG";
            continue;
        }
        const QByteArray url = track.control.contains("rtsp://") ? track.control
                               : track.control.isEmpty()
                                   ? base
                                   : base + (base.endsWith('/') ? "" : "/") + track.control;
        const RtspParser response = requestOnce(
            {"SETUP", url, {{"Accept-Ranges", "npt"}, {"Transport", transportHeader(clientPort)}}});
        if (response.statusCode() == Ok) {
            readTransport(response.header("Transport"), clientPort);
            m_session = response.session();
            const auto [sequenceParameters, pictureParameters] = parseSpropParameterSets(track.parameters);
            m_stream = {type->first, sequenceParameters, pictureParameters, false, type->second == "JPEG"};
            return;
        }
        if (response.statusCode() == UnsupportedTransport)
            reason = "the camera refuses to send by UDP. Allow that in its own settings";
        else
            errorResponse = response;
    }
    if (errorResponse)
        raiseRequestError(failure, *errorResponse);
    Common::raise(failure + reason);
}

void SessionControl::endPreviousSession(const QByteArray& session) {
    try {
        requestOnce({"TEARDOWN", controlUrl(m_url.url), {{"Session", session}}});
    } catch (...) {
        // The camera has forgotten that session, or will do so in time. Use a new connection from here on:
        // otherwise, a late reply without a number would be taken for the reply to the next request.
        disconnect();
    }
}

void SessionControl::disconnect() {
    m_connection.disconnect();
    m_unanswered.clear();
}

void SessionControl::readTransport(const QByteArray& transport, int requestedPort) {
    const QList<QByteArray> items = transport.split(';');
    const bool isMulticast = items.contains("multicast") && !items.contains("unicast");
    const int serverPort = portOf(transportItem(items, "server_port"));
    m_transport = {.senders = {m_connection.address()},
                   .serverPort = serverPort,
                   .clientPort = portOf(transportItem(items, "client_port"))};
    if (m_transport.clientPort == 0)
        m_transport.clientPort = portOf(transportItem(items, "port")); // used for multicast groups
    bool isNumber = false;
    const std::uint32_t ssrc = transportItem(items, "ssrc").value_or("").trimmed().toUInt(&isNumber, 16);
    if (isNumber)
        m_transport.ssrc = ssrc;
    if (m_transport.clientPort == 0)
        m_transport.clientPort = isMulticast ? serverPort : requestedPort;

    const QHostAddress source(QString::fromLatin1(transportItem(items, "source").value_or("")));
    if (source.protocol() == QAbstractSocket::IPv4Protocol && source != m_connection.address())
        m_transport.senders += source;
    if (isMulticast) {
        m_transport.group =
            QHostAddress(QString::fromLatin1(transportItem(items, "destination").value_or("")));
        if (!m_transport.group.isMulticast())
            Common::raise("Invalid transport specification: optAddress = 0");
    }
    if (m_transport.clientPort == 0)
        Common::raise("Invalid transport specification: optPort = 0");
}

void SessionControl::playStream() {
    request({"PLAY", controlUrl(m_url.withoutPort()), {{"Session", m_session}, {"Range", "npt=0.000-"}}},
            "Play request failed: ");
}

void SessionControl::renewStream(int& parameterTrials) {
    // After two timeouts in a row, the connection may be dead although the pictures still arrive. Cameras
    // that never reply to keep-alive requests keep theirs, because some end the stream when it is closed.
    if (m_respondsToKeepAlive && m_unanswered.size() >= 2)
        disconnect();
    const RtspParser response = requestOnce({"OPTIONS", m_url.url, {{"Session", m_session}}});
    m_respondsToKeepAlive = true;
    if (response.statusCode() != Ok)
        raiseRequestError("Renew Stream request failed: ", response);
    if (parameterTrials == 0 || !response.optionalHeader("Public").contains("GET_PARAMETER"))
        return;
    --parameterTrials;
    try {
        const int status =
            requestOnce({"GET_PARAMETER", controlUrl(m_url.url), {{"Session", m_session}}}).statusCode();
        if (status == Ok || status == SessionNotFound)
            parameterTrials = 2;
    } catch (...) {
        // The next OPTIONS request will show whether the camera still knows the stream.
    }
}

void SessionControl::teardownStream() {
    if (m_session.isEmpty())
        return;
    request({"TEARDOWN", controlUrl(m_url.url), {{"Session", m_session}}}, "Teardown request failed: ");
    m_session.clear();
}
