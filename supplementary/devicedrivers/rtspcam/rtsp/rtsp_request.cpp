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

/// Returns true if `message` is the reply to the current request. Otherwise it is a request by the camera, an
/// interim reply, or a late reply to the request `lastUnanswered` or an earlier one. Replies without a number
/// never count as late, because some cameras don't number them.
bool isAwaitedReply(const RtspParser& message, int lastUnanswered) {
    bool isNumbered = false;
    const int number = message.optionalHeader("CSeq").toInt(&isNumbered);
    const bool isLate = isNumbered && number <= lastUnanswered;
    return !message.isRequest() && message.statusCode() / 100 != 1 && !isLate;
}

/// Removes the first message from `received` and returns it. Returns nothing if the message isn't complete
/// yet.
std::optional<RtspParser> takeMessage(QByteArray& received, int lastUnanswered) {
    const int bodyStart = headersEnd(received);
    if (bodyStart < 0)
        return {};
    const RtspParser headers(received.left(bodyStart));
    const QList<QByteArray> given = headers.headers("Content-Length");
    const bool isLast = isAwaitedReply(headers, lastUnanswered);
    const int length = !given.isEmpty() ? bodyStart + qBound(0, given.last().toInt(), longestMessage)
                       : isLast         ? received.size()
                                        : bodyStart;
    if (received.size() < length)
        return {};
    const RtspParser message(received.left(length));
    received.remove(0, length);
    return message;
}

/// Returns nothing if no reply arrives in time.
std::optional<RtspParser> receiveAnswer(Common::TcpSocket& connection, int lastUnanswered) {
    const auto end = connection.answerLimit();
    QByteArray received;
    while (received.size() <= longestMessage && Common::TcpSocket::Clock::now() < end) {
        const QByteArray part = connection.receive(end);
        if (part.isEmpty())
            return {};
        received += part;
        while (const auto message = takeMessage(received, lastUnanswered)) {
            if (isAwaitedReply(*message, lastUnanswered))
                return message;
            if (message->isRequest())
                connection.write("RTSP/1.0 501 Not Implemented\r\nCSeq: " + message->optionalHeader("CSeq") +
                                 "\r\n\r\n");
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

RtspParser sendRtspRequest(Common::TcpSocket& connection, const RtspRequest& request, int& lastUnanswered) {
    if (!connection.ensureConnected())
        Common::raise("No connection to " + connection.address().toString().toStdString() + ": " +
                      connection.errorText() +
                      ". Check the camera's power, its cable, and the address at \"Config...\"");
    const QByteArray message = request.finish();
    const auto answer = connection.send(message) ? receiveAnswer(connection, lastUnanswered) : std::nullopt;
    if (!answer) {
        // Keep the connection open: some cameras never reply to keep-alive requests, and end the stream when
        // the connection is closed.
        lastUnanswered = RtspParser(message).header("CSeq").toInt();
        Common::raise("Timed out waiting for response from server");
    }
    return *answer;
}
