#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <chrono>
#include <cstdint>

/// A socket for UDP over IPv4. Raises `std::system_error` where the system refuses something that
/// isn't the network's doing.
class DatagramSocket {
public:
    using Clock = std::chrono::steady_clock;

    /// Reaches only what lies behind this interface of the system.
    explicit DatagramSocket(const QString& interfaceName);
    DatagramSocket(DatagramSocket&& other) noexcept;
    ~DatagramSocket();

    int handle() const { return m_handle; }

    /// False: the port is taken.
    bool bind(const QHostAddress& address, std::uint16_t port);
    /// Hears nobody else from now on.
    void connect(const QHostAddress& address, std::uint16_t port);
    void allowBroadcast();

    // What the network doesn't take is lost, as a datagram may be anywhere.

    void send(const QByteArray& datagram);
    /// Sends from `source`, one of this computer's addresses. If `source` is null, sends from the address to
    /// which the socket is bound, or lets the system choose if that is `AnyIPv4`.
    void send(const QByteArray& datagram, const QHostAddress& address, std::uint16_t port,
              const QHostAddress& source = {});
    /// Waits for the next one; empty: none came until then.
    QByteArray receive(Clock::time_point end);

private:
    int m_handle;
};
