/*
 * Answers a camera's rejection of a request by adding an `Authorization` header to that request.
 * The rejection's headers are split into challenges, and the first usable Digest challenge is
 * answered with a hash; Basic is the fallback. The method and URL are part of the hash, so both
 * must be final before the header is added. The nonce and its use count stay in the credentials,
 * which must therefore be kept from one request to the next.
 */
#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"

#include <QCryptographicHash>
#include <QMap>
#include <QRandomGenerator>
#include <QRegularExpression>

#include <optional>

namespace {

/// One challenge of a "WWW-Authenticate" header. Its strings hold one byte of the header in each character,
/// because the digest is computed from the bytes that the camera sent, whatever their encoding.
struct Challenge {
    // In lower case, like the parameter names, so that comparisons don't depend on the camera's
    // spelling.
    QString scheme;
    QMap<QString, QString> parameters;

    QString algorithm() const { return parameters.value("algorithm", "MD5"); }
};

QString unquoted(QString text) {
    static const QRegularExpression escape(R"(\\(.))");
    return text.replace(escape, "\\1");
}

QByteArray quoted(QByteArray text) {
    // Backslashes must be doubled first. Otherwise, those added before the quotes would be doubled
    // as well.
    return '"' + text.replace('\\', "\\\\").replace('"', "\\\"") + '"';
}

/// A header may contain several challenges, and their parameters can have any order.
std::vector<Challenge> challengesOf(const RtspParser& response) {
    // Each match is one parameter, with the scheme before it if a new challenge begins there.
    // `Digest realm="a", nonce="b"` gives (Digest, realm, a) and then (nonce, b) without a scheme.
    static const QRegularExpression parameter(
        R"re((?<![\w-])(?:([\w-]+)\s+)?([\w-]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s,"]*)))re");
    std::vector<Challenge> challenges;
    for (const QByteArray& header : response.headers("WWW-Authenticate")) {
        auto matches = parameter.globalMatch(QString::fromLatin1(header));
        for (bool isFirst = true; matches.hasNext(); isFirst = false) {
            const QRegularExpressionMatch match = matches.next();
            // The first match always creates a challenge, even without a scheme, so `back()` below
            // is valid.
            if (isFirst || !match.captured(1).isEmpty())
                challenges.push_back({match.captured(1).toLower(), {}});
            // At most one of the two groups has text: the third if the value is quoted, the fourth
            // if not.
            challenges.back().parameters[match.captured(2).toLower()] =
                unquoted(match.captured(3)) + match.captured(4);
        }
    }
    return challenges;
}

std::optional<QCryptographicHash::Algorithm> hashOf(const Challenge& challenge) {
    const QString name = challenge.algorithm().toUpper();
    if (name == "MD5")
        return QCryptographicHash::Md5;
    if (name == "SHA-256")
        return QCryptographicHash::Sha256;
    return {};
}

QByteArray digestAuthorization(const RtspRequest& request, RtspCredentials& credentials,
                               const Challenge& challenge, QCryptographicHash::Algorithm algorithm) {
    const auto value = [&](const char* name) { return challenge.parameters.value(name).toLatin1(); };
    const auto hash = [&](const QByteArray& text) {
        return QCryptographicHash::hash(text, algorithm).toHex();
    };
    const QByteArray realm = value("realm"), nonce = value("nonce");
    QByteArray header = "Digest username=" + quoted(credentials.user) + ", realm=" + quoted(realm) +
                        ", nonce=" + quoted(nonce) + ", uri=\"" + request.url + '"';
    // The middle part of the final hash. Without `qop` it is just the nonce; with it, the count,
    // the client's nonce and `auth` follow.
    QByteArray proof = nonce;
    // The camera may offer a list, such as "auth, auth-int". Spaces are removed so that each entry
    // can be compared exactly.
    if (challenge.parameters.value("qop").split(',').replaceInStrings(" ", "").contains("auth")) {
        // The count starts at 1 for a new nonce and grows with each reuse. It is sent as 8
        // hexadecimal digits: the tenth use is 0000000a.
        credentials.nonceCount = nonce == credentials.nonce ? credentials.nonceCount + 1 : 1;
        credentials.nonce = nonce;
        const QByteArray count = QByteArray::number(credentials.nonceCount, 16).rightJustified(8, '0');
        const QByteArray clientNonce = QByteArray::number(QRandomGenerator::system()->generate64(), 16);
        proof += ':' + count + ':' + clientNonce + ":auth";
        header += ", qop=auth, nc=" + count + ", cnonce=\"" + clientNonce + '"';
    }
    // Sent back only if the camera named it, not if MD5 was merely assumed.
    if (challenge.parameters.contains("algorithm"))
        header += ", algorithm=" + challenge.algorithm().toLatin1();
    if (challenge.parameters.contains("opaque"))
        header += ", opaque=" + quoted(value("opaque"));
    return header + ", response=\"" +
           hash(hash(credentials.user + ':' + realm + ':' + credentials.password) + ':' + proof + ':' +
                hash(request.method + ':' + request.url)) +
           '"';
}

} // namespace

void addAuthorization(RtspRequest& request, RtspCredentials& credentials, const RtspParser& response) {
    bool offersBasic = false;
    for (const Challenge& challenge : challengesOf(response)) {
        offersBasic |= challenge.scheme == "basic";
        const auto algorithm = hashOf(challenge);
        // Unusable challenges are skipped, not treated as errors, because the camera may offer the
        // same realm again with another algorithm.
        if (challenge.scheme != "digest" || challenge.parameters.value("nonce").isEmpty() || !algorithm)
            continue;
        request.addHeader("Authorization", digestAuthorization(request, credentials, challenge, *algorithm));
        request.addHeader("User-Agent", rtspClientName);
        if (request.method != "DESCRIBE") // DESCRIBE requests already have this header
            request.addHeader("Accept", "application/sdp");
        return;
    }
    // Reached only after all challenges were examined, so Digest wins even if Basic comes first.
    if (offersBasic)
        request.addHeader("Authorization",
                          "Basic " + (credentials.user + ':' + credentials.password).toBase64());
}

QString unknownAlgorithm(const RtspParser& response) {
    QString unknown;
    for (const Challenge& challenge : challengesOf(response)) {
        // One challenge with another scheme or a known algorithm is enough for an empty result. If
        // several algorithms are unknown, the last one is returned.
        if (challenge.scheme != "digest" || hashOf(challenge))
            return {};
        unknown = challenge.algorithm();
    }
    return unknown;
}
