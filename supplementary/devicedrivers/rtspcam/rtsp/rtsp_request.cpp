#include "supplementary/devicedrivers/rtspcam/rtsp/rtsp_request.h"

#include "common/system/raise.h"

#include <QDateTime>
#include <QLocale>

#include <algorithm>
#include <atomic>
#include <optional>

namespace {

constexpr int maxMessageSize = 64 * 1024;

/// Returns the offset of the body, or -1 if the headers aren't complete yet.
int headersEnd(const QByteArray& message) {
    const int end = message.indexOf("\r\n\r\n"), unixEnd = message.indexOf("\n\n");
    return end >= 0 && (unixEnd < 0 || end < unixEnd) ? end + 4 : unixEnd >= 0 ? unixEnd + 2 : -1;
}

/// Returns true if `message` is the reply to the current request. Otherwise it is a request by the camera, an
/// interim reply, or a late reply to one of the `unanswered` requests. All other numbers are accepted,
/// because some cameras don't repeat the number of the request: they leave it out, or always send the same
/// one.
bool isAwaitedResponse(const RtspParser& message, const std::vector<int>& unanswered) {
    bool isNumbered = false;
    const int number = message.optionalHeader("CSeq").toInt(&isNumbered);
    const bool isLate = isNumbered && std::ranges::count(unanswered, number) > 0;
    return !message.isRequest() && message.statusCode() / 100 != 1 && !isLate;
}

/// Removes the first message from `received` and returns it. Returns nothing if the message isn't complete
/// yet.
std::optional<RtspParser> takeMessage(QByteArray& received, const std::vector<int>& unanswered) {
    const int bodyStart = headersEnd(received);
    if (bodyStart < 0)
        return {};
    const RtspParser headers(received.left(bodyStart));
    const QList<QByteArray> given = headers.headers("Content-Length");
    const bool isLast = isAwaitedResponse(headers, unanswered);
    const int length = !given.isEmpty() ? bodyStart + qBound(0, given.last().toInt(), maxMessageSize)
                       : isLast         ? received.size()
                                        : bodyStart;
    if (received.size() < length)
        return {};
    const RtspParser message(received.left(length));
    received.remove(0, length);
    return message;
}

/// Returns nothing if no reply arrives in time.
std::optional<RtspParser> receiveResponse(Common::TcpSocket& connection, const std::vector<int>& unanswered) {
    const auto end = connection.operationDeadline();
    QByteArray received;
    while (received.size() <= maxMessageSize && Common::TcpSocket::Clock::now() < end) {
        const QByteArray part = connection.receive(end);
        if (part.isEmpty())
            return {};
        received += part;
        while (const auto message = takeMessage(received, unanswered)) {
            if (isAwaitedResponse(*message, unanswered))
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

RtspParser sendRtspRequest(Common::TcpSocket& connection, const RtspRequest& request,
                           std::vector<int>& unanswered) {
    if (!connection.ensureConnected())
        Common::raise("No connection to " + connection.address().toString().toStdString() + ": " +
                      connection.errorText() +
                      ". Check the camera's power, its cable, and the address at \"Config...\"");
    const QByteArray message = request.finish();
    const auto response = connection.send(message) ? receiveResponse(connection, unanswered) : std::nullopt;
    if (!response) {
        // Keep the connection open: some cameras never reply to keep-alive requests, and end the stream when
        // the connection is closed.
        unanswered.push_back(RtspParser(message).header("CSeq").toInt());
        constexpr char problem[] = "Timed out waiting for response from server";
        // Log only the first of several timeouts in a row. Otherwise, these cameras would fill the log.
        if (unanswered.size() > 1)
            Common::raiseUnlogged(problem);
        Common::raise(problem);
    }
    unanswered.clear();
    return *response;
}
