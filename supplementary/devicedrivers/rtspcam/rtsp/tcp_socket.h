#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <chrono>
#include <cstdint>
#include <functional>

namespace Common {

/// A TCP connection over IPv4, made when it is first needed and again when it was lost. For one
/// thread. What goes wrong is logged, and nothing raised.
class TcpSocket {
public:
    using Clock = std::chrono::steady_clock;

    /// Waits also end soon after `isCanceled` is true.
    TcpSocket(const QHostAddress& address, std::uint16_t port, std::chrono::milliseconds timeout,
              std::function<bool()> isCanceled);
    TcpSocket(const TcpSocket&) = delete;
    TcpSocket& operator=(const TcpSocket&) = delete;
    ~TcpSocket();

    const QHostAddress& address() const { return m_address; }
    /// Until when connecting, sending or receiving may take if it begins now.
    Clock::time_point operationDeadline() const;
    /// From now on it makes no new connection, and every wait ends then, cancelled or not.
    void setFinalDeadline(Clock::time_point end) { m_finalDeadline = end; }

    bool ensureConnected();
    void disconnect();
    /// Why there is no connection.
    const std::string& errorText() const { return m_error; }

    /// What came before and was not read is no answer: it is dropped.
    bool send(const QByteArray& bytes);
    /// Over the connection as it is, with what was not read yet.
    bool write(const QByteArray& bytes);
    /// What has arrived, after a wait for the first of it. Empty: nothing came until then, or the
    /// connection is lost.
    QByteArray receive(Clock::time_point end);

private:
    bool connectOnce();
    bool waitForEvent(short event, Clock::time_point end) const;
    /// Also notices when the other side has ended the connection.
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
