/*
 * Wraps one non-blocking UDP socket that is tied to a network interface. Failed setup calls throw,
 * whereas both `send` functions ignore the result. `receive` leaves the waiting to `poll`, up to a
 * deadline. The object owns the handle, closes it when destroyed, and gives it up when moved from.
 * `connect` has to come before the `send` without an address, which has no other destination.
 */
#include "supplementary/devicedrivers/genicam/gige/datagram_socket.h"

#include <QtEndian>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <system_error>
#include <utility>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

void check(int result) {
    if (result < 0)
        throw std::system_error(errno, std::generic_category(), "The network can't be used");
}

sockaddr_in socketAddress(const QHostAddress& address, std::uint16_t port) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = qToBigEndian(port);
    result.sin_addr.s_addr = qToBigEndian(address.toIPv4Address());
    return result;
}

} // namespace

DatagramSocket::DatagramSocket(const QString& interfaceName)
    : m_handle(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    check(m_handle);
    const QByteArray name = interfaceName.toLocal8Bit();
    if (setsockopt(m_handle, SOL_SOCKET, SO_BINDTODEVICE, name.constData(), socklen_t(name.size())) < 0) {
        // `close` may change `errno`, so the reason is saved first. The destructor doesn't run
        // after an exception here, so the handle must be closed by hand.
        const int reason = errno;
        close(m_handle);
        throw std::system_error(reason, std::generic_category(), name.toStdString());
    }
}

DatagramSocket::DatagramSocket(DatagramSocket&& other) noexcept
    : m_handle(std::exchange(other.m_handle, -1)) {}

DatagramSocket::~DatagramSocket() {
    if (m_handle >= 0)
        close(m_handle);
}

bool DatagramSocket::bind(const QHostAddress& address, std::uint16_t port) {
    const sockaddr_in endpoint = socketAddress(address, port);
    const int result = ::bind(m_handle, reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint);
    if (result < 0 && errno == EADDRINUSE)
        return false;
    check(result);
    return true;
}

void DatagramSocket::connect(const QHostAddress& address, std::uint16_t port) {
    const sockaddr_in endpoint = socketAddress(address, port);
    check(::connect(m_handle, reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint));
}

void DatagramSocket::allowBroadcast() {
    const int isAllowed = 1;
    // Without this option, Linux refuses to send to a broadcast address, and `send` wouldn't
    // report that.
    check(setsockopt(m_handle, SOL_SOCKET, SO_BROADCAST, &isAllowed, sizeof isAllowed));
}

void DatagramSocket::send(const QByteArray& datagram) {
    ::send(m_handle, datagram.constData(), std::size_t(datagram.size()), 0);
}

void DatagramSocket::send(const QByteArray& datagram, const QHostAddress& address, std::uint16_t port,
                          const QHostAddress& source) {
    sockaddr_in destination = socketAddress(address, port);
    iovec content{const_cast<char*>(datagram.constData()), std::size_t(datagram.size())};
    msghdr message{};
    message.msg_name = &destination;
    message.msg_namelen = sizeof destination;
    message.msg_iov = &content;
    message.msg_iovlen = 1;

    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(in_pktinfo))> control{};
    // Even an empty source address would replace the one to which the socket is bound.
    if (!source.isNull()) {
        message.msg_control = control.data();
        message.msg_controllen = control.size();
        in_pktinfo packetInfo{};
        // The system takes the source address from `ipi_spec_dst`. This record has no port, so 0
        // is enough.
        packetInfo.ipi_spec_dst = socketAddress(source, 0).sin_addr;
        cmsghdr* const header = CMSG_FIRSTHDR(&message);
        header->cmsg_level = IPPROTO_IP;
        header->cmsg_type = IP_PKTINFO;
        header->cmsg_len = CMSG_LEN(sizeof packetInfo);
        std::memcpy(CMSG_DATA(header), &packetInfo, sizeof packetInfo);
    }
    sendmsg(m_handle, &message, 0);
}

QByteArray DatagramSocket::receive(Clock::time_point end) {
    constexpr int maxSize = 2048;
    QByteArray datagram(maxSize, Qt::Uninitialized);
    for (;;) {
        // Tried before the deadline is checked, so a datagram that is already there is returned
        // even if `end` has passed. An empty datagram gives 0 and is skipped, and anything beyond
        // 2048 bytes is cut off.
        const ssize_t size = recv(m_handle, datagram.data(), std::size_t(maxSize), 0);
        if (size > 0) {
            datagram.resize(int(size));
            return datagram;
        }
        // Rounded up, so that 0.3 ms left become a wait of 1 ms. Rounded down, they would be 0,
        // and the function would give up before `end`.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        if (left.count() <= 0)
            return {};
        pollfd readable{m_handle, POLLIN, 0};
        // Errors from the network, such as a closed port, also end this wait. The next `recv` clears them.
        poll(&readable, 1, int(left.count()));
    }
}
