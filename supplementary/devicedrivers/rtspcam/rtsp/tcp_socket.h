#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <chrono>
#include <cstdint>
#include <functional>

namespace Common {

/// A TCP connection over IPv4. It is opened when it is first needed, and again after it was lost. Errors are
/// logged, not thrown. Must not be used by several threads at the same time.
class TcpSocket {
public:
    using Clock = std::chrono::steady_clock;

    /// All waits end soon after `isCanceled` returns true.
    TcpSocket(const QHostAddress& address, std::uint16_t port, std::chrono::milliseconds timeout,
              std::function<bool()> isCanceled);
    TcpSocket(const TcpSocket&) = delete;
    TcpSocket& operator=(const TcpSocket&) = delete;
    ~TcpSocket();

    const QHostAddress& address() const { return m_address; }
    /// Returns when connecting, sending or receiving must end if it starts now.
    Clock::time_point operationDeadline() const;
    /// All further operations must end by `end`. They are no longer canceled before that, but don't open new
    /// connections.
    void setFinalDeadline(Clock::time_point end) { m_finalDeadline = end; }

    bool ensureConnected();
    void disconnect();
    /// Returns why there is no connection.
    const std::string& errorText() const { return m_error; }

    /// Sends `bytes`, and connects first if necessary. Discards all data that was received before, because it
    /// can't be the reply.
    bool send(const QByteArray& bytes);
    /// Sends `bytes` over the current connection. Keeps received data that hasn't been read yet.
    bool write(const QByteArray& bytes);
    /// Waits for data and returns it. Returns an empty array if nothing arrives until `end`, or if the
    /// connection is lost.
    QByteArray receive(Clock::time_point end);

private:
    bool connectOnce();
    bool waitForEvent(short event, Clock::time_point end) const;
    /// Discards received data, and notices if the other side has closed the connection.
    void dropUnread();

    const QHostAddress m_address;
    const std::uint16_t m_port;
    const std::chrono::milliseconds m_timeout;
    const std::function<bool()> m_isCanceled;
    Clock::time_point m_finalDeadline = Clock::time_point::max();
    int m_handle = -1;
    /// `receive` has logged a timeout. Further ones aren't logged until the other side sends data or closes
    /// the connection.
    bool m_hasLoggedTimeout = false;
    std::string m_error;
};

} // namespace Common
