/*
 * Carries byte messages over a non-blocking IPv4 connection and limits each wait by a deadline.
 * Sending first drops stale input and reconnects if necessary, while receiving and writing work on
 * the connection that is already there. All methods share the handle, which is -1 while there is
 * no connection, so a failed operation closes the socket and the next send opens a new one. Once a
 * final deadline is set, it caps the time for operations, cancellation is ignored, and no new
 * connection is opened.
 */
#include "supplementary/devicedrivers/rtspcam/rtsp/tcp_socket.h"

#include "common/system/raise.h"

#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace Common {

namespace {

constexpr int connectAttempts = 2;

} // namespace

TcpSocket::TcpSocket(const QHostAddress& address, std::uint16_t port, std::chrono::milliseconds timeout,
                     std::function<bool()> isCanceled)
    : m_address(address), m_port(port), m_timeout(timeout), m_isCanceled(std::move(isCanceled)) {}

TcpSocket::~TcpSocket() {
    disconnect();
}

void TcpSocket::disconnect() {
    if (m_handle >= 0)
        close(m_handle);
    m_handle = -1;
}

TcpSocket::Clock::time_point TcpSocket::operationDeadline() const {
    return std::min(Clock::now() + m_timeout, m_finalDeadline);
}

/// Returns false if the operation was canceled, or if nothing happens until `end`.
bool TcpSocket::waitForEvent(short event, Clock::time_point end) const {
    // Waiting in short slices lets a cancellation take effect within about 100 ms. With 250 ms
    // left, the polls last 100, 100 and 50 ms, and a last one with zero timeout still notices an
    // event that has just come in.
    constexpr std::chrono::milliseconds slice(100);
    pollfd waited{m_handle, event, 0};
    while (m_finalDeadline != Clock::time_point::max() || !m_isCanceled()) {
        // Rounding up keeps a remainder below 1 ms from becoming a series of polls that don't wait
        // at all.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        if (poll(&waited, 1, int(std::clamp(left, left.zero(), slice).count())) > 0)
            return true;
        if (left <= left.zero())
            return false;
    }
    return false;
}

bool TcpSocket::connectOnce() {
    disconnect();
    m_handle = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    sockaddr_in socketAddress{};
    socketAddress.sin_family = AF_INET;
    socketAddress.sin_port = qToBigEndian(m_port);
    socketAddress.sin_addr.s_addr = qToBigEndian(m_address.toIPv4Address());

    int reason = 0;
    if (m_handle < 0) {
        reason = errno;
    } else if (connect(m_handle, reinterpret_cast<const sockaddr*>(&socketAddress), sizeof socketAddress) <
               0) {
        reason = errno;
        if (reason == EINPROGRESS) {
            socklen_t size = sizeof reason;
            // The socket becomes writable when the attempt succeeds, but an event is also reported
            // when it fails. SO_ERROR tells which: it sets the reason to 0 on success.
            if (!waitForEvent(POLLOUT, operationDeadline()))
                reason = ETIMEDOUT;
            else if (getsockopt(m_handle, SOL_SOCKET, SO_ERROR, &reason, &size) < 0)
                reason = errno;
        }
    }
    if (reason == 0)
        return true;
    m_error = std::strerror(reason);
    disconnect();
    return false;
}

bool TcpSocket::ensureConnected() {
    // This must come before the check of the handle, because it also notices that the other side
    // has closed the connection. It also keeps a late reply from being read as the answer to the
    // next request.
    dropUnread();
    if (m_handle >= 0)
        return true;
    if (m_finalDeadline != Clock::time_point::max())
        return false;
    // If the first attempt takes this long, the other side is unresponsive, and a second attempt would only
    // take as long again.
    const auto end = operationDeadline();
    for (int attempt = 1; attempt <= connectAttempts && Clock::now() < end && !m_isCanceled(); ++attempt) {
        if (connectOnce())
            return true;
        report(Log::Error, text("Failed to connect to TCP host. Attempt ", attempt, ". ", m_error));
    }
    report(Log::Error, text("Could not connect to host ", m_address.toString().toStdString(), ':', m_port,
                            " after waiting: ", m_timeout.count(), "ms."));
    return false;
}

void TcpSocket::dropUnread() {
    char bytes[4096];
    while (m_handle >= 0) {
        const ssize_t size = recv(m_handle, bytes, sizeof bytes, 0);
        // A size of 0 means that the other side has closed the connection, whereas EAGAIN means
        // that everything has been read.
        if (size == 0 || (size < 0 && errno != EAGAIN && errno != EINTR))
            disconnect();
        else if (size < 0)
            return;
    }
}

bool TcpSocket::send(const QByteArray& bytes) {
    return ensureConnected() && write(bytes);
}

bool TcpSocket::write(const QByteArray& bytes) {
    const Clock::time_point end = operationDeadline();
    for (int sent = 0; sent < bytes.size();) {
        // The system may accept only a part: if it takes 200 of 300 bytes, the next round sends
        // the remaining 100. Without MSG_NOSIGNAL, writing to a closed connection would raise
        // SIGPIPE, which ends the process by default.
        const ssize_t size =
            ::send(m_handle, bytes.constData() + sent, std::size_t(bytes.size() - sent), MSG_NOSIGNAL);
        if (size >= 0) {
            sent += int(size);
        } else if (errno != EAGAIN || !waitForEvent(POLLOUT, end)) {
            report(Log::Warning, "Timed out waiting for bytes written");
            // A part of the message may already be on its way, so anything sent later on this
            // connection would be taken for its continuation.
            disconnect();
            return false;
        }
    }
    return true;
}

// An empty result means a timeout, a cancellation or a lost connection. After a timeout, the
// connection stays open.
QByteArray TcpSocket::receive(Clock::time_point end) {
    if (m_handle < 0)
        return {};
    if (!waitForEvent(POLLIN, end)) {
        if (!m_hasLoggedTimeout)
            report(Log::Warning, "Timed out waiting for ready read");
        m_hasLoggedTimeout = true;
        return {};
    }
    m_hasLoggedTimeout = false;
    QByteArray bytes(16384, Qt::Uninitialized);
    const ssize_t size = recv(m_handle, bytes.data(), std::size_t(bytes.size()), 0);
    if (size <= 0)
        disconnect();
    bytes.resize(int(std::max<ssize_t>(size, 0)));
    return bytes;
}

} // namespace Common
