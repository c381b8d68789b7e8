/*
 * Checks how a `SessionControl` sets up, renews and ends an RTSP session by letting it talk to a
 * `ScriptedCamera` over a local connection. Scripts determine the replies, including late, missing
 * and malformed ones. The tests then compare the request lines that the camera recorded, the
 * values read from its replies, or the text of a raised error, which is empty if there was none.
 * Scripts run in the camera's thread, so whatever they refer to has to outlive the camera.
 */
#include "supplementary/devicedrivers/rtspcam/rtsp/session_control.h"
#include "tests/log_lines.h"
#include "tests/raised_text.h"
#include "tests/supplementary/devicedrivers/rtspcam/scripted_camera.h"

#include <gmock/gmock.h>

using namespace testing;
using namespace std::chrono_literals;

namespace {

/// Communicates with a camera that sends the given description and Transport header.
struct Conversation {
    // The script copies its texts, because the camera still calls it after the constructor has
    // returned. The additional headers go into the reply to DESCRIBE and have to end with a line
    // break, as another header follows them.
    Conversation(const QByteArray& sdp, const QByteArray& transport, const QByteArray& headers = {})
        : camera([=](const QByteArray& request) {
              if (request.startsWith("DESCRIBE"))
                  return ScriptedCamera::okResponse("Content-Type: application/sdp\r\n" + headers, sdp);
              return ScriptedCamera::okResponse("Session: 42\r\nTransport: " + transport + "\r\n");
          }),
          connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 5s, [] { return false; }),
          control(CameraUrl(camera.url()), connection) {}

    // The order of these members matters: the connection needs the camera's port, and the control
    // needs the connection. They are destroyed in reverse order, so the camera ends last.
    ScriptedCamera camera;
    Common::TcpSocket connection;
    SessionControl control;
};

// The `*` stands for the base URL of the session. The track's URL is relative and is appended to
// that base.
const QByteArray usualSdp = "v=0\r\na=control:*\r\nm=video 0 RTP/AVP 96\r\na=control:stream=0\r\n";
const QByteArray usualTransport = "RTP/AVP;unicast;client_port=57003-57003;server_port=50000-50001;ssrc=AB";

TEST(RtspSession, SetsUpRenewsAndTearsDownAStream) {
    Conversation talk(usualSdp, usualTransport);
    talk.control.describeAndSetup(57003);
    talk.control.playStream();
    int parameterTrials = 1;
    talk.control.renewStream(parameterTrials);
    talk.control.teardownStream();
    const std::string port = std::to_string(talk.camera.port());
    // DESCRIBE, OPTIONS and TEARDOWN use the camera's URL with its port, whereas SETUP and PLAY
    // use URLs that are derived from the description and lack the port here. The stream is renewed
    // with OPTIONS, because this camera doesn't offer GET_PARAMETER.
    EXPECT_THAT(talk.camera.requests(), ElementsAre("DESCRIBE rtsp://127.0.0.1:" + port + "/cam RTSP/1.0",
                                                    "SETUP rtsp://127.0.0.1/cam/stream=0 RTSP/1.0",
                                                    "PLAY rtsp://127.0.0.1/cam RTSP/1.0",
                                                    "OPTIONS rtsp://127.0.0.1:" + port + "/cam RTSP/1.0",
                                                    "TEARDOWN rtsp://127.0.0.1:" + port + "/cam RTSP/1.0"));
}

TEST(RtspSession, UsesAKeepAliveRequestThatTheCameraSupports) {
    const QByteArray offered = "Public: OPTIONS, GET_PARAMETER\r\n", taken = "RTSP/1.0 200 OK\r\n\r\n";
    const struct {
        QByteArray offer;
        /// The camera's replies to GET_PARAMETER, which it sends in turn.
        QList<QByteArray> responses;
        // The number of GET_PARAMETER requests during five renewals. Error 501 ends their use
        // after 2, the request and its repetition. Error 454 doesn't, which gives 5 * 2 = 10. A
        // camera that hangs up on the first one gets no more of them, but after a success, hanging
        // up has no such effect.
        int requests;
    } cases[] = {
        {offered, {taken}, 5},
        {"Public: OPTIONS\r\n", {taken}, 0},
        // A rejected request is sent again with the password.
        {offered, {"RTSP/1.0 501 Not Implemented\r\n\r\n"}, 2},
        {offered, {ScriptedCamera::hangUp}, 1},
        // This happens during an outage.
        {offered, {taken, ScriptedCamera::hangUp}, 5},
        // The request continues to be used, because it can renew the next session.
        {offered, {"RTSP/1.0 454 Session Not Found\r\n\r\n"}, 10},
    };
    for (const auto& c : cases) {
        const ScriptedCamera camera([&, number = 0](const QByteArray& request) mutable {
            // The replies are used in rotation. With two of them, the requests 1, 3 and 5 are
            // accepted, and the camera hangs up on 2 and 4.
            return request.startsWith("GET_PARAMETER") ? c.responses[number++ % c.responses.size()]
                                                       : ScriptedCamera::okResponse(c.offer);
        });
        Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 2s,
                                     [] { return false; });
        SessionControl control(CameraUrl(camera.url()), connection);
        int parameterTrials = 1;
        // No error is caught here, so a renewal that raises one fails the test, even if the camera
        // has hung up.
        for (int i = 0; i < 5; ++i)
            control.renewStream(parameterTrials);
        EXPECT_EQ(std::ranges::count_if(camera.requests(),
                                        [](const auto& line) { return line.starts_with("GET_PARAMETER"); }),
                  c.requests)
            << c.responses.back().data();
    }
}

/// Some cameras end the stream when the connection is closed.
TEST(RtspSession, KeepsTheConnectionIfAResponseIsLate) {
    const ScriptedCamera camera([lateResponse = QByteArray()](const QByteArray& request) mutable {
        // Each reply repeats the number of its request, which lets the client tell a late reply
        // from the current one.
        const QByteArray number = "CSeq: " + RtspParser(request).header("CSeq") + "\r\n";
        if (request.startsWith("OPTIONS")) {
            // The reply is held back and sent directly before the reply to the next request. The
            // client has to skip it because of its number, or it would take error 454 for the
            // answer to TEARDOWN.
            lateResponse = "RTSP/1.0 454 Session Not Found\r\n" + number + "\r\n";
            return QByteArray();
        }
        return lateResponse +
               ScriptedCamera::defaultResponse(request).replace("200 OK\r\n", "200 OK\r\n" + number);
    });
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 300ms,
                                 [] { return false; });
    SessionControl control(CameraUrl(camera.url()), connection);
    control.describeAndSetup(57003);
    int parameterTrials = 1;
    // The missing reply raises an error after 300 ms, but the connection must stay open for the
    // teardown. The connection count below confirms that.
    EXPECT_EQ(raisedText([&] { control.renewStream(parameterTrials); }),
              "Timed out waiting for response from server");
    EXPECT_EQ(raisedText([&] { control.teardownStream(); }), "");
    EXPECT_EQ(camera.connectionCount(), 1);
}

TEST(RtspSession, ContinuesKeepAliveAfterMissingResponses) {
    const QByteArray response = ScriptedCamera::okResponse({}), noResponse;
    const struct {
        const char* name;
        /// The reply to each keep-alive request.
        std::vector<QByteArray> responses;
        // In the second case, the camera has replied before, so the missing replies are taken for
        // a dead connection and a second one is opened. A camera that hasn't replied yet keeps its
        // connection. In the third case, the second request is answered with the number 1, which
        // must be accepted.
        int connections;
    } cases[] = {
        {"the camera never replies", {noResponse, noResponse, noResponse}, 1},
        {"the connection has died", {response, noResponse, noResponse, response}, 2},
        {"all replies have the same number", {noResponse, ScriptedCamera::okResponse("CSeq: 1\r\n")}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        LogLines log;
        // Each request takes the next reply, so a renewal may send just one request. Another one
        // would read past the end of the list.
        const ScriptedCamera camera(
            [&, next = c.responses.begin()](const QByteArray&) mutable { return *next++; });
        Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 300ms,
                                     [] { return false; });
        SessionControl control(CameraUrl(camera.url()), connection);
        int parameterTrials = 1;
        for (const QByteArray& sent : c.responses)
            EXPECT_EQ(raisedText([&] { control.renewStream(parameterTrials); }),
                      sent.isEmpty() ? "Timed out waiting for response from server" : "");
        EXPECT_EQ(camera.connectionCount(), c.connections);
        // The two lines are logged once, even if three replies are missing in a row.
        EXPECT_THAT(log.take(), ElementsAre("WRN Timed out waiting for ready read",
                                            "ERR Timed out waiting for response from server"));
    }
}

TEST(RtspSession, UsesTheBaseUrlGivenByTheCamera) {
    // Content-Base takes precedence over Content-Location, a relative base is completed with the
    // camera's address, and an absolute control URL of the session replaces the base. If the base
    // doesn't end with a slash, one is added: /cam becomes /cam/stream=0, although the general
    // rules for relative URLs would replace `cam`.
    const struct {
        const char *headers, *setup, *play;
        QByteArray sessionControl = "*";
    } cases[] = {
        {"Content-Base: rtsp://10.0.0.9/cam?x=1/\r\nContent-Location: rtsp://10.0.0.9/other\r\n",
         "SETUP rtsp://10.0.0.9/cam?x=1/stream=0", "PLAY rtsp://10.0.0.9/cam?x=1/"},
        {"Content-Location: rtsp://10.0.0.9/cam\r\n", "SETUP rtsp://10.0.0.9/cam/stream=0",
         "PLAY rtsp://10.0.0.9/cam"},
        {"Content-Base: /cam/\r\n", "SETUP rtsp://127.0.0.1/cam/stream=0", "PLAY rtsp://127.0.0.1/cam"},
        {"Content-Base: rtsp://10.0.0.9/cam\r\n", "SETUP rtsp://10.0.0.9/live/stream=0",
         "PLAY rtsp://10.0.0.9/live", "rtsp://10.0.0.9/live"},
    };
    for (const auto& [headers, setup, play, sessionControl] : cases) {
        Conversation talk(QByteArray(usualSdp).replace("control:*", "control:" + sessionControl),
                          usualTransport, headers);
        talk.control.describeAndSetup(57003);
        talk.control.playStream();
        EXPECT_THAT(talk.camera.requests(), ElementsAre(_, StartsWith(setup), StartsWith(play)));
    }
}

TEST(RtspSession, AcceptsADescriptionWithoutAContentType) {
    ScriptedCamera camera([](const QByteArray& request) {
        return ScriptedCamera::defaultResponse(request).replace("Content-Type: application/sdp\r\n", "");
    });
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 5s,
                                 [] { return false; });
    SessionControl control(CameraUrl(camera.url()), connection);
    control.describeAndSetup(57003);
    // The number comes from the media line, so the body was read as SDP although its type was
    // missing.
    EXPECT_EQ(control.stream().payloadType, 96);
}

/// Some cameras reject requests for other formats. This must work with a password, too.
TEST(RtspSession, RequestsTheDescriptionAsSdp) {
    const ScriptedCamera camera([](const QByteArray& request) {
        // The number of these headers must be exactly 1, because the request that is repeated with
        // the password needs the header again, but not twice.
        if (request.startsWith("DESCRIBE") && request.count("\r\nAccept: application/sdp\r\n") != 1)
            return QByteArray("RTSP/1.0 406 Not Acceptable\r\n\r\n");
        // This camera doesn't examine the credentials. It just insists on an Authorization header,
        // so that the client has to repeat its request.
        if (!request.contains("Authorization"))
            return QByteArray("RTSP/1.0 401 Unauthorized\r\n"
                              "WWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\"\r\n\r\n");
        return ScriptedCamera::defaultResponse(request);
    });
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 5s,
                                 [] { return false; });
    SessionControl control(CameraUrl(camera.url("viewer:pw")), connection);
    EXPECT_EQ(raisedText([&] { control.describeAndSetup(57003); }), "");
}

TEST(RtspSession, TearsDownThePreviousSession) {
    Conversation talk(usualSdp, usualTransport);
    // The second argument is the number of the earlier session. That session is ended before
    // SETUP, so the camera doesn't have to keep both at once.
    talk.control.describeAndSetup(57003, "41");
    EXPECT_THAT(talk.camera.requests(),
                ElementsAre(StartsWith("DESCRIBE"), StartsWith("TEARDOWN"), StartsWith("SETUP")));
}

TEST(RtspSession, SkipsOtherMessagesWhileWaitingForAResponse) {
    ScriptedCamera camera([](const QByteArray& request) {
        // The client's answer to the camera's own GET_PARAMETER arrives here like a request. A
        // normal reply to it would contain yet another GET_PARAMETER, which would call for another
        // answer.
        if (request.startsWith("RTSP/"))
            return QByteArray();
        return "RTSP/1.0 100 Continue\r\n\r\nGET_PARAMETER rtsp://10.0.0.1 RTSP/1.0\r\nCSeq: 7\r\n\r\n" +
               ScriptedCamera::defaultResponse(request);
    });
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 5s,
                                 [] { return false; });
    SessionControl control(CameraUrl(camera.url()), connection);
    control.describeAndSetup(57003);
    // The camera repeats the requested port in its reply to SETUP, so this value shows that the
    // reply was found behind the other two messages.
    EXPECT_EQ(control.transport().clientPort, 57003);
    EXPECT_THAT(camera.requests(), Contains("RTSP/1.0 501 Not Implemented"));
}

TEST(RtspSession, SelectsASupportedVideoTrack) {
    const QByteArray sound = "m=audio 0 RTP/AVP 0\r\na=control:rtsp://127.0.0.1/cam/sound\r\n";
    // A dynamic payload type without an rtpmap line counts as H.264, and 26 is JPEG by its fixed
    // number. H265 is passed over, both among the formats of one track (98 is skipped for 96) and
    // among tracks (96 is skipped for 97). An application track is used if there is no video
    // track. The control and rtpmap lines can have either order, and an absolute control URL is
    // used unchanged.
    const struct {
        QByteArray sdp, setup;
        int payloadType;
        bool isJpeg = false;
    } cases[] = {
        {"v=0\r\n" + sound + "m=video 0 RTP/AVP 97\r\na=control:track2\r\n", "rtsp://127.0.0.1/cam/track2",
         97},
        {"v=0\r\nm=video 0 RTP/AVP 26\r\na=control:rtsp://10.0.0.9:99/x\r\n" + sound, "rtsp://10.0.0.9:99/x",
         26, true},
        {"v=0\r\nm=video 0 RTP/AVP 35\r\na=rtpmap:35 H264/90000\r\na=control:a\r\n", "rtsp://127.0.0.1/cam/a",
         35},
        {"v=0\r\nm=video 0 RTP/AVP 98 96\r\na=rtpmap:98 H265/90000\r\na=rtpmap:96 JPEG/90000\r\n"
         "a=control:a\r\n",
         "rtsp://127.0.0.1/cam/a", 96, true},
        {"v=0\r\nm=application 0 RTP/AVP 96\r\na=control:cam1\r\nm=audio 0 RTP/AVP 0\r\na=control:mic\r\n",
         "rtsp://127.0.0.1/cam/cam1", 96},
        {"v=0\r\nm=video 0 RTP/AVP 96\r\na=control:a\r\na=rtpmap:96 H265/90000\r\n"
         "m=video 0 RTP/AVP 97\r\na=control:b\r\na=rtpmap:97 H264/90000\r\n",
         "rtsp://127.0.0.1/cam/b", 97},
        {"v=0\r\nm=application 0 RTP/AVP 96\r\na=control:only\r\n", "rtsp://127.0.0.1/cam/only", 96},
    };
    for (const auto& c : cases) {
        Conversation talk(c.sdp, usualTransport);
        talk.control.describeAndSetup(57003);
        // There are just two requests, so a single track is set up even if the description has
        // several.
        EXPECT_THAT(talk.camera.requests(), ElementsAre(_, "SETUP " + c.setup.toStdString() + " RTSP/1.0"));
        EXPECT_EQ(talk.control.stream().payloadType, c.payloadType);
        EXPECT_EQ(talk.control.stream().isJpeg, c.isJpeg);
    }

    // The name of the format comes from the rtpmap line or, as for 33, from the fixed number
    // alone.
    const struct {
        const char *sdp, *problem;
    } others[] = {
        {"m=video 0 RTP/AVP 96\r\na=rtpmap:96 H265/90000\r\na=control:a\r\n",
         "Setup request failed: the camera is set to H265, not to H.264 or JPEG"},
        {"m=video 0 RTP/AVP 33\r\na=control:a\r\n",
         "Setup request failed: the camera is set to MP2T, not to H.264 or JPEG"},
        {"v=0\r\n", "Setup request failed: the camera offers no video"},
    };
    for (const auto& [sdp, problem] : others) {
        Conversation talk(sdp, usualTransport);
        EXPECT_EQ(raisedText([&] { talk.control.describeAndSetup(57003); }), problem);
    }
}

TEST(RtspSession, ReportsThatUdpIsRequired) {
    const ScriptedCamera camera([](const QByteArray& request) {
        return request.startsWith("SETUP") ? "RTSP/1.0 461 Unsupported transport\r\n\r\n"
                                           : ScriptedCamera::defaultResponse(request);
    });
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 5s,
                                 [] { return false; });
    SessionControl control(CameraUrl(camera.url()), connection);
    // The text has to contain advice for this error, not just the status line of the camera.
    EXPECT_THAT(raisedText([&] { control.describeAndSetup(57003); }), HasSubstr("Allow that"));
}

TEST(RtspSession, ReadsParameterSetsFromTheDescription) {
    const QByteArray first = "Z0LAHtkAoD2wFqDAwNSgAAADACAAAAZR4sXJ", second = "aMuMsg==";
    // The list of parameter sets ends at a semicolon or a space, and a comma at its end doesn't
    // add an empty set.
    for (const char* end : {"", ",", ";profile-level-id=42c01e", " x"}) {
        Conversation talk(usualSdp + "a=fmtp:96 sprop-parameter-sets=" + first + "," + second + end + "\r\n",
                          usualTransport);
        talk.control.describeAndSetup(57003);
        // The sets stay encoded in Base64 and get a zero byte at the end.
        EXPECT_EQ(talk.control.stream().sequenceParameters, first + '\0');
        EXPECT_EQ(talk.control.stream().pictureParameters, second + '\0');
    }
    Conversation several(usualSdp + "a=fmtp:96 sprop-parameter-sets=" + first + "," + second + ",aEjjyA==",
                         usualTransport);
    several.control.describeAndSetup(57003);
    // All sets after the first are picture parameters. Here, the two are joined with the start
    // code 00000001 between them and encoded as one text, whose final zero byte has to be removed
    // before decoding.
    EXPECT_EQ(QByteArray::fromBase64(several.control.stream().pictureParameters.chopped(1)).toHex(),
              "68cb8cb2000000016848e3c8");
    // If one of the two sets is missing, neither is kept. In the last text, the comma belongs to
    // the value of `x` and doesn't separate sets.
    for (const char* incomplete : {"Z0LA", "Z0LA,", ",Z0LA", "Z0LA;x=1,2"}) {
        Conversation talk(usualSdp + "a=fmtp:96 sprop-parameter-sets=" + incomplete, usualTransport);
        talk.control.describeAndSetup(57003);
        EXPECT_TRUE(talk.control.stream().sequenceParameters.isEmpty() &&
                    talk.control.stream().pictureParameters.isEmpty());
    }
}

TEST(RtspSession, ReadsAddressesAndPortsFromTheTransportHeader) {
    const QHostAddress camera("127.0.0.1");
    // The port is the client port of the reply or else the requested 57003. For multicast, `port`
    // is used as well and, if there is nothing better, the server port, such as 6970. A source
    // address is added to the senders besides the camera itself. The destination matters for
    // multicast alone, where it is the group and can't be missing. The ssrc is hexadecimal, so AB
    // is 0xAB.
    const struct {
        QByteArray transport;
        const char* problem;
        int port = 0;
        QList<QHostAddress> senders = {};
        const char* group = "";
        std::optional<std::uint32_t> ssrc = {};
    } cases[] = {
        {usualTransport, "", 57003, {camera}, "", 0xAB},
        {"RTP/AVP;unicast;destination=10.0.0.1;source=10.0.0.9;client_port=6000;server_port=5000",
         "",
         6000,
         {camera, QHostAddress("10.0.0.9")}},
        {"RTP/AVP;multicast;destination=239.1.2.3;client_port=6000;server_port=5000",
         "",
         6000,
         {camera},
         "239.1.2.3"},
        {"RTP/AVP;multicast;destination=239.1.2.3;port=7000-7001;ttl=1", "", 7000, {camera}, "239.1.2.3"},
        {"RTP/AVP;unicast;server_port=6970", "", 57003, {camera}},
        {"RTP/AVP;multicast;destination=239.1.2.3;server_port=6970", "", 6970, {camera}, "239.1.2.3"},
        {"RTP/AVP;unicast;client_port=57003-57003", "", 57003, {camera}},
        {"RTP/AVP;unicast;client_port=57003-57003;server_port=0-1", "", 57003, {camera}},
        {"RTP/AVP;unicast", "", 57003, {camera}},
        {"RTP/AVP;multicast;destination=239.1.2.3", "Invalid transport specification: optPort = 0"},
        {"RTP/AVP;multicast;server_port=6970", "Invalid transport specification: optAddress = 0"},
    };
    for (const auto& c : cases) {
        Conversation talk(usualSdp, c.transport);
        EXPECT_EQ(raisedText([&] { talk.control.describeAndSetup(57003); }), c.problem) << c.transport.data();
        // The cases with a problem don't specify any of the values below, so there is nothing more
        // to compare.
        if (*c.problem)
            continue;
        EXPECT_EQ(talk.control.transport().clientPort, c.port);
        EXPECT_EQ(talk.control.transport().senders, c.senders);
        EXPECT_EQ(talk.control.transport().ssrc, c.ssrc);
        EXPECT_EQ(talk.control.transport().group, QHostAddress(c.group));
    }
}

TEST(RtspSession, ReportsInvalidResponses) {
    const QByteArray noise = QByteArray::fromHex("00ff0d0a3a200a0d0a0d0a52545350");
    // The lengths include a negative one and one that exceeds a signed 32-bit number. Other
    // replies have a body that is shorter than announced, headers that don't end within 2 MiB,
    // very many empty lines, or overlong header values. The last one is no reply at all.
    const QByteArray responses[] = {
        noise,
        "RTSP/1.0 200 OK\r\nContent-Length: -5\r\n\r\n",
        "RTSP/1.0 200 OK\r\nContent-Length: 4000000000\r\n\r\n",
        "RTSP/1.0 200 OK\r\nContent-Length: 99\r\n\r\nshort",
        "RTSP/1.0 200 OK\r\n" + QByteArray(2 << 20, 'x'),
        "RTSP/1.0 200 OK\r\n" + QByteArray(500'000, '\n') + "\r\n\r\n",
        "RTSP/1.0 401 No\r\nWWW-Authenticate: " + QByteArray(60'000, 'x') + "\r\n\r\n",
        "RTSP/1.0 401 No\r\nWWW-Authenticate: " + QByteArray(1 << 20, 'x') + "\r\n\r\n",
        ""};
    for (const QByteArray& response : responses) {
        ScriptedCamera camera([&](const QByteArray&) { return response; });
        // The short timeout limits the cases in which the client waits for bytes that don't come,
        // such as the 94 that are missing after "short".
        Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 300ms,
                                     [] { return false; });
        SessionControl control(CameraUrl(camera.url()), connection);
        // Which error is raised doesn't matter, as long as the client neither accepts the reply
        // nor waits forever.
        EXPECT_NE(raisedText([&] { control.describeAndSetup(57003); }), "") << response.left(60).data();
    }
}

TEST(RtspSession, SendsTeardownBeforeTheFinalDeadline) {
    ScriptedCamera camera([](const QByteArray& request) {
        return request.startsWith("TEARDOWN") ? QByteArray() : ScriptedCamera::defaultResponse(request);
    });
    // The connection has been canceled before the teardown.
    bool isCanceled = false;
    // This timeout is twice as long as the test may take, so waiting has to end because of the
    // final deadline.
    Common::TcpSocket connection(QHostAddress("127.0.0.1"), std::uint16_t(camera.port()), 10s,
                                 [&] { return isCanceled; });
    SessionControl control(CameraUrl(camera.url()), connection);
    control.describeAndSetup(57003);
    isCanceled = true;
    const auto begin = std::chrono::steady_clock::now();
    // The deadline gives the canceled connection 300 ms for a last request. TEARDOWN has to reach
    // the camera in spite of the cancellation, which the recorded requests show.
    connection.setFinalDeadline(begin + 300ms);
    EXPECT_EQ(raisedText([&] { control.teardownStream(); }), "Timed out waiting for response from server");
    EXPECT_THAT(camera.requests().back(), StartsWith("TEARDOWN"));
    EXPECT_NE(raisedText([&] { control.teardownStream(); }), "") << "it connects once more";
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 5s);
}

} // namespace
