#include "supplementary/devicedrivers/rtspcam/camera_url.h"
#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <QCryptographicHash>

using namespace testing;

namespace {

TEST(RtspRequest, HasStandardHeadersAndANewSequenceNumber) {
    RtspRequest request{"OPTIONS", "rtsp://127.0.0.1/cam"};
    request.addHeader("Session", "42");
    const QList<QByteArray> lines = request.finish().split('\n');
    ASSERT_EQ(lines.size(), 7);
    EXPECT_EQ(lines[0], "OPTIONS rtsp://127.0.0.1/cam RTSP/1.0\r");
    EXPECT_THAT(lines[1].toStdString(), MatchesRegex("CSeq: [0-9]+\r"));
    EXPECT_THAT(lines[2].toStdString(),
                MatchesRegex("Date: (Mon|Tue|Wed|Thu|Fri|Sat|Sun), [0-9]+ [A-Z][a-z]+ [0-9]+ [0-9:]+ GMT\r"));
    EXPECT_EQ(lines[3], "Client: Ventrock\r");
    EXPECT_EQ(lines[4], "Session: 42\r");
    EXPECT_EQ(lines[5] + lines[6], "\r");
    // Each time the request is sent, it has a new number.
    EXPECT_NE(request.finish().split('\n')[1], lines[1]);
}

TEST(RtspParser, AcceptsUnusualHeaders) {
    const RtspParser response("RTSP/1.0 404 Not  Found here\r\n"
                              "sEsSion: 4711 ;timeout=60\r\n"
                              "Broken\r\n"
                              "Folded: one\r\n"
                              "   two\r\n"
                              "Empty:\r\n"
                              " of nothing\r\n"
                              "Content-type: Application/SDP; charset=utf-8\r\n"
                              "\r\n"
                              "v=0\r\n"
                              "what is this\r\n"
                              "a=recvonly\r\n"
                              "a=rtpmap:96 H264/90000\r\n"
                              "\r\n"
                              "a=control:after the end\r\n");
    EXPECT_EQ(response.statusCode(), 404);
    EXPECT_EQ(response.reasonPhrase(), "Not  Found here");
    EXPECT_EQ(response.session(), "4711");
    EXPECT_EQ(response.header("Folded"), "one two");
    EXPECT_EQ(raisedText([&] { response.header("Empty"); }), "Could not find header field \"Empty\"");

    std::vector<std::string> lines;
    for (const RtspParser::SdpLine& line : response.sdp())
        lines.push_back(line.type + ("|" + line.attribute + "|" + line.value).toStdString());
    EXPECT_THAT(lines, ElementsAre("v||0", "a||recvonly", "a|rtpmap|96 H264/90000"));

    for (const char* nonsense : {"", "\r\n\r\n", "RTSP/1.0", "RTSP/1.0 ", "\0\xff:", ":\r\n \r\n:"})
        EXPECT_EQ(RtspParser(nonsense).statusCode(), 0) << nonsense;
}

TEST(RtspAuthorization, UsesAMethodRequestedByTheCamera) {
    const std::string digest = "Digest username=\"viewer\", realm=\"Yard\", nonce=\"5f3a\", "
                               "uri=\"rtsp://127.0.0.1:8554/cam\", "
                               "response=\"9e5c90228955bc6c7d0541e3db5513c5\"";
    const auto with = [&](const std::string& more) {
        std::string text = digest;
        return text.insert(text.find(", response"), more);
    };
    const std::string basic = "Basic dmlld2VyOnB3IDE=";
    const struct {
        const char* headers;
        std::string authorization;
    } cases[] = {
        {"WWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\"\r\n", digest},
        {"WWW-Authenticate: Digest realm=\"K\xFC"
         "che\", nonce=\"5f3a\"\r\n",
         "Digest username=\"viewer\", realm=\"K\xFC"
         "che\", nonce=\"5f3a\", uri=\"rtsp://127.0.0.1:8554/cam\", "
         "response=\"4a8581fa9edaf82189aedfe582bc8cdf\""},
        {"WWW-Authenticate: Digest algorithm=MD5, nonce=\"5f3a\", stale=FALSE,realm=\"Yard\"\r\n",
         with(", algorithm=MD5")},
        {"WWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\", opaque=\"a\\\"b\"\r\n",
         with(", opaque=\"a\\\"b\"")},
        {"WWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\"\r\nWWW-Authenticate: Basic "
         "realm=\"Yard\"\r\n",
         digest},
        {"www-authenticate: Basic realm=\"Yard\", Digest realm=\"Yard\", nonce=\"5f3a\"\r\n", digest},
        {"WWW-Authenticate: Digest realm=\"Yard\", nonce=\"1\", algorithm=SHA-512-256\r\n"
         "WWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\", algorithm=\"MD5\"\r\n",
         with(", algorithm=MD5")},
        {"WWW-Authenticate: Basic realm=\"Yard\"\r\n", basic},
        {"WWW-Authenticate: Digest realm=\"Yard\"\r\n", ""},
        {"WWW-Authenticate: Bearer realm=\"Yard\"\r\n", ""},
        {"", ""},
    };
    for (const auto& [headers, authorization] : cases) {
        RtspRequest request{"DESCRIBE", "rtsp://127.0.0.1:8554/cam"};
        RtspCredentials credentials{"viewer", "pw 1"};
        addAuthorization(request, credentials,
                         RtspParser(QByteArray("RTSP/1.0 401 Unauthorized\r\n") + headers + "\r\n"));
        std::string found;
        for (const auto& [name, value] : request.headers)
            if (name == "Authorization")
                found = value.toStdString();
        EXPECT_EQ(found, authorization) << headers;
    }

    RtspRequest play{"PLAY", "rtsp://127.0.0.1/cam"};
    RtspCredentials credentials{"viewer", "pw 1"};
    addAuthorization(
        play, credentials,
        RtspParser("RTSP/1.0 401 No\r\nWWW-Authenticate: Digest realm=\"Yard\", nonce=\"5f3a\"\r\n\r\n"));
    EXPECT_THAT(play.headers[0].second.toStdString(), HasSubstr("f022cd339b9dcda32d00179cf375f8f6"));
}

TEST(RtspAuthorization, IncrementsTheNonceCountWithEachRequest) {
    for (const auto& [name, algorithm] :
         {std::pair{"MD5", QCryptographicHash::Md5}, std::pair{"SHA-256", QCryptographicHash::Sha256}}) {
        const RtspParser response(
            QByteArray("RTSP/1.0 401 No\r\nWWW-Authenticate: Digest realm=\"a \\\"b\\\"\", "
                       "nonce=\"5f3a\", qop=\"auth, auth-int\", algorithm=") +
            name + "\r\n\r\n");
        const auto hash = [&](const QByteArray& text) {
            return QCryptographicHash::hash(text, algorithm).toHex();
        };
        RtspCredentials credentials{"viewer", "pw 1"};
        for (const char* count : {"00000001", "00000002"}) {
            RtspRequest request{"PLAY", "rtsp://127.0.0.1/cam"};
            addAuthorization(request, credentials, response);
            const QByteArray header = request.headers.at(0).second;
            const QByteArray clientNonce = header.mid(header.indexOf("cnonce=\"") + 8).split('"').first();
            EXPECT_GE(clientNonce.size(), 8);
            EXPECT_THAT(header.toStdString(),
                        AllOf(HasSubstr("realm=\"a \\\"b\\\"\""), HasSubstr(std::string("nc=") + count),
                              HasSubstr("response=\"" +
                                        hash(hash("viewer:a \"b\":pw 1") + ":5f3a:" + count + ':' +
                                             clientNonce + ":auth:" + hash("PLAY:rtsp://127.0.0.1/cam"))
                                            .toStdString())));
        }
    }
}

TEST(RtspAuthorization, ReportsAnUnsupportedAlgorithm) {
    const auto unknown = [](const char* headers) {
        return unknownAlgorithm(RtspParser(QByteArray("RTSP/1.0 401 No\r\n") + headers + "\r\n"))
            .toStdString();
    };
    const std::string other = "WWW-Authenticate: Digest realm=\"a\", nonce=\"1\", algorithm=SHA-512-256\r\n";
    EXPECT_EQ(unknown(other.c_str()), "SHA-512-256");
    EXPECT_EQ(unknown((other + "WWW-Authenticate: Basic realm=\"a\"\r\n").c_str()), "");
    EXPECT_EQ(unknown("WWW-Authenticate: Digest realm=\"a\", nonce=\"1\"\r\n"), "");
}

TEST(CameraUrl, IsSplitIntoItsParts) {
    const struct {
        const char *written, *url, *user, *password, *host, *withoutPort;
    } cases[] = {
        {"rtsp://10.0.0.9", "rtsp://10.0.0.9", "", "", "10.0.0.9", "rtsp://10.0.0.9"},
        {"rtsp://me:p@ss:w@10.0.0.9:8554/a", "rtsp://10.0.0.9:8554/a", "me", "p@ss:w", "10.0.0.9:8554",
         "rtsp://10.0.0.9/a"},
        {" rtsp://me@10.0.0.9/a:b@c", "rtsp://10.0.0.9/a:b@c", "me", "", "10.0.0.9", "rtsp://10.0.0.9/a:b@c"},
        {"rtsp://me:p%40s%25s%zz%+4%2@10.0.0.9", "rtsp://10.0.0.9", "me", "p@s%s%zz%+4%2", "10.0.0.9",
         "rtsp://10.0.0.9"},
        {"rtsp://me:a/b@c/d@10.0.0.9:1/x@y", "rtsp://10.0.0.9:1/x@y", "me", "a/b@c/d", "10.0.0.9:1",
         "rtsp://10.0.0.9/x@y"},
        {"rtsp://me:pw@10.0.0.9/x@1", "rtsp://10.0.0.9/x@1", "me", "pw", "10.0.0.9", "rtsp://10.0.0.9/x@1"},
        {"rtsp://me:a/b@yard/x", "rtsp://yard/x", "me", "a/b", "yard", "rtsp://yard/x"},
        {"10.0.0.9:8554", "10.0.0.9:8554", "", "", "10.0.0.9:8554", "10.0.0.9"},
        {"", "", "", "", "", ""},
    };
    for (const auto& c : cases) {
        const CameraUrl url(c.written);
        EXPECT_EQ(url.url, c.url);
        EXPECT_EQ(url.user, c.user);
        EXPECT_EQ(url.password, c.password);
        EXPECT_EQ(url.hostAndPort(), c.host);
        EXPECT_EQ(url.withoutPort(), c.withoutPort);
    }
    EXPECT_EQ(CameraUrl("rtsp://me:pw@10.0.0.9/a").withoutPassword(), "rtsp://me@10.0.0.9/a");
    EXPECT_EQ(CameraUrl("rtsp://me:p w@10.0.0.9/my cam").url, "rtsp://10.0.0.9/my%20cam");
    const QByteArray odd = CameraUrl("rtsp://m%3Ae%40%2525:pw@10.0.0.9/a").withoutPassword();
    EXPECT_EQ(odd, "rtsp://m%3Ae%40%2525@10.0.0.9/a");
    EXPECT_EQ(CameraUrl(odd).user, "m:e@%25");
}

} // namespace
