#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

#include "common/system/raise.h"

#include <QDateTime>
#include <QLocale>

#include <atomic>

namespace {

constexpr int longestMessage = 1 << 20;

/// Where the body begins; -1: the headers aren't whole yet.
int headersEnd(const QByteArray& message) {
    const int end = message.indexOf("\r\n\r\n"), unixEnd = message.indexOf("\n\n");
    return end >= 0 && (unixEnd < 0 || end < unixEnd) ? end + 4 : unixEnd >= 0 ? unixEnd + 2 : -1;
}

/// Empty when no whole message comes in time.
QByteArray receiveMessage(Common::TcpSocket& connection) {
    const auto end = connection.answerLimit();
    QByteArray message;
    int length = -1;
    while (length < 0 || message.size() < length) {
        const QByteArray part = connection.receive(end);
        if (part.isEmpty())
            return {};
        message += part;
        const int bodyStart = length < 0 ? headersEnd(message) : -1;
        if (bodyStart >= 0) {
            const QList<QByteArray> given = RtspParser(message.left(bodyStart)).headers("Content-Length");
            length = given.isEmpty() ? message.size()
                                     : bodyStart + qBound(0, given.last().toInt(), longestMessage);
        }
        if (message.size() > longestMessage || length > longestMessage)
            return {};
    }
    return message.left(length);
}

} // namespace

QByteArray RtspRequest::finish() const {
    static std::atomic<int> nextNumber = 0;
    const QString date = QLocale::c().toString(QDateTime::currentDateTimeUtc(), "ddd, d MMMM yyyy hh:mm:ss");
    QByteArray message = method + ' ' + url + " RTSP/1.0\r\n";
    message += "CSeq: " + QByteArray::number(nextNumber++) + "\r\n";
    message += "Date: " + date.toLatin1() + " GMT\r\n";
    message += QByteArray("Client: ") + rtspClientName + "\r\n";
    for (const auto& [name, value] : headers)
        message += name + ": " + value + "\r\n";
    return message + "\r\n";
}

RtspParser sendRtspRequest(Common::TcpSocket& connection, const RtspRequest& request) {
    if (!connection.ensureConnected())
        Common::raise("No connection to " + connection.address().toString().toStdString() + ": " +
                      connection.errorText());
    const QByteArray answer = connection.send(request.finish()) ? receiveMessage(connection) : QByteArray();
    if (answer.isEmpty()) {
        // A late answer would be taken for that to the next request.
        connection.disconnect();
        Common::raise("Timed out waiting for response from server");
    }
    return RtspParser(answer);
}
