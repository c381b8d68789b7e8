#pragma once

#include <QByteArray>
#include <QHostAddress>

#include <chrono>
#include <cstdint>

/// A UDP socket for IPv4. Throws `std::system_error` if the system reports an error, but not if the network
/// does.
class DatagramSocket {
public:
    using Clock = std::chrono::steady_clock;

    /// The socket can communicate only through the network interface with this name.
    explicit DatagramSocket(const QString& interfaceName);
    DatagramSocket(DatagramSocket&& other) noexcept;
    ~DatagramSocket();

    int handle() const { return m_handle; }

    /// Returns false if the port is already in use.
    bool bind(const QHostAddress& address, std::uint16_t port);
    /// From now on, the socket receives only from this address.
    void connect(const QHostAddress& address, std::uint16_t port);
    void allowBroadcast();

    // If the network doesn't accept a datagram, it is lost without an error, just as it could be lost later.

    void send(const QByteArray& datagram);
    /// Sends from `source`, one of this computer's addresses. If `source` is null, sends from the address to
    /// which the socket is bound, or lets the system choose if that is `AnyIPv4`.
    void send(const QByteArray& datagram, const QHostAddress& address, std::uint16_t port,
              const QHostAddress& source = {});
    /// Returns the next datagram, or an empty array if none arrives before `end`.
    QByteArray receive(Clock::time_point end);

private:
    int m_handle;
};
