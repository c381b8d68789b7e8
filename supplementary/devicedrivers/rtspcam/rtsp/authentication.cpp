#include "supplementary/devicedrivers/rtspcam/rtsp/authentication.h"

#include <QCryptographicHash>
#include <QMap>
#include <QRegularExpression>

namespace {

struct Challenge {
    QString scheme;
    QMap<QString, QString> parameters;
};

/// A header may hold several, and their parameters come in any order.
std::vector<Challenge> challengesOf(const RtspParser& refusal) {
    static const QRegularExpression parameter(
        R"re((?:([\w-]+)\s+)?([\w-]+)\s*=\s*(?:"([^"]*)"|([^\s,"]*)))re");
    std::vector<Challenge> challenges;
    for (const QByteArray& header : refusal.headers("WWW-Authenticate")) {
        auto matches = parameter.globalMatch(QString::fromUtf8(header));
        for (bool isFirst = true; matches.hasNext(); isFirst = false) {
            const QRegularExpressionMatch match = matches.next();
            if (isFirst || !match.captured(1).isEmpty())
                challenges.push_back({match.captured(1).toLower(), {}});
            challenges.back().parameters[match.captured(2).toLower()] = match.captured(3) + match.captured(4);
        }
    }
    return challenges;
}

QByteArray md5(const QByteArray& text) {
    return QCryptographicHash::hash(text, QCryptographicHash::Md5).toHex();
}

} // namespace

void addAuthorization(RtspRequest& request, const QByteArray& user, const QByteArray& password,
                      const RtspParser& refusal) {
    bool offersBasic = false;
    for (const Challenge& challenge : challengesOf(refusal)) {
        const QByteArray realm = challenge.parameters["realm"].toUtf8();
        const QByteArray nonce = challenge.parameters["nonce"].toUtf8();
        offersBasic |= challenge.scheme == "basic";
        const QString algorithm = challenge.parameters.value("algorithm", "MD5");
        if (challenge.scheme != "digest" || nonce.isEmpty() ||
            algorithm.compare("MD5", Qt::CaseInsensitive) != 0)
            continue;
        const QByteArray response = md5(md5(user + ':' + realm + ':' + password) + ':' + nonce + ':' +
                                        md5(request.method + ':' + request.url));
        request.addHeader("Authorization", "Digest username=\"" + user + "\", realm=\"" + realm +
                                               "\", nonce=\"" + nonce + "\", uri=\"" + request.url +
                                               "\", response=\"" + response + '"');
        request.addHeader("User-Agent", rtspClientName);
        request.addHeader("Accept", "application/sdp");
        return;
    }
    if (offersBasic)
        request.addHeader("Authorization", "Basic " + (user + ':' + password).toBase64());
}
