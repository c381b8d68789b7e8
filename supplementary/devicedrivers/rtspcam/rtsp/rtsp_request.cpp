#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

#include "common/system/raise.h"

#include <QDateTime>
#include <QLocale>

#include <atomic>
#include <optional>

namespace {

constexpr int longestMessage = 64 * 1024;

/// Where the body begins; -1: the headers aren't whole yet.
int headersEnd(const QByteArray& message) {
    const int end = message.indexOf("\r\n\r\n"), unixEnd = message.indexOf("\n\n");
    return end >= 0 && (unixEnd < 0 || end < unixEnd) ? end + 4 : unixEnd >= 0 ? unixEnd + 2 : -1;
}

/// Takes the first message off, when it is whole.
std::optional<RtspParser> takeMessage(QByteArray& received) {
    const int bodyStart = headersEnd(received);
    if (bodyStart < 0)
        return {};
    const RtspParser headers(received.left(bodyStart));
    const QList<QByteArray> given = headers.headers("Content-Length");
    const bool isLast = !headers.isRequest() && headers.statusCode() / 100 != 1;
    const int length = !given.isEmpty() ? bodyStart + qBound(0, given.last().toInt(), longestMessage)
                       : isLast         ? received.size()
                                        : bodyStart;
    if (received.size() < length)
        return {};
    const RtspParser message(received.left(length));
    received.remove(0, length);
    return message;
}

/// Nothing when none comes in time.
std::optional<RtspParser> receiveAnswer(Common::TcpSocket& connection) {
    const auto end = connection.answerLimit();
    QByteArray received;
    while (received.size() <= longestMessage && Common::TcpSocket::Clock::now() < end) {
        const QByteArray part = connection.receive(end);
        if (part.isEmpty())
            return {};
        received += part;
        while (const auto message = takeMessage(received)) {
            if (message->isRequest())
                connection.write("RTSP/1.0 501 Not Implemented\r\nCSeq: " + message->optionalHeader("CSeq") +
                                 "\r\n\r\n");
            else if (message->statusCode() / 100 != 1) // that one only says that the answer will come
                return message;
        }
    }
    return {};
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
                      connection.errorText() +
                      ". Check the camera's power, its cable, and the address at \"Config...\"");
    const auto answer = connection.send(request.finish()) ? receiveAnswer(connection) : std::nullopt;
    if (!answer) {
        // A late answer would be taken for that to the next request.
        connection.disconnect();
        Common::raise("Timed out waiting for response from server");
    }
    return *answer;
}
