#include "supplementary/devicedrivers/rtspcam/stream_port.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

#include <QDeadlineTimer>
#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

StreamPort::StreamPort(int first) {
    for (int number = first; number <= 0xFFFF; ++number)
        if (bind(number))
            return;
    const int error = errno;
    // If the constructor throws, the destructor doesn't run.
    if (m_handle >= 0)
        close(m_handle);
    Common::raise(Common::text("There is no free port for the camera's pictures: ", std::strerror(error)));
}

StreamPort::~StreamPort() {
    if (m_handle >= 0)
        close(m_handle);
}

bool StreamPort::bind(int number) {
    // Key frames arrive in a burst, and a busy computer may not read them immediately.
    constexpr int bufferSize = 4 * 1024 * 1024;
    if (m_handle >= 0)
        close(m_handle);
    m_handle = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    // The first option requires administrator rights. The second is limited by the system's settings.
    if (setsockopt(m_handle, SOL_SOCKET, SO_RCVBUFFORCE, &bufferSize, sizeof bufferSize) < 0)
        setsockopt(m_handle, SOL_SOCKET, SO_RCVBUF, &bufferSize, sizeof bufferSize);
    sockaddr_in socketAddress{};
    socketAddress.sin_family = AF_INET;
    socketAddress.sin_port = qToBigEndian(std::uint16_t(number));
    m_number = number;
    return ::bind(m_handle, reinterpret_cast<const sockaddr*>(&socketAddress), sizeof socketAddress) == 0;
}

std::set<std::uint32_t> StreamPort::listenTo(const RtspTransport& transport) {
    if (transport.clientPort != m_number && !bind(transport.clientPort))
        Common::raise(Common::text("The camera sends its pictures to port ", transport.clientPort,
                                   ", which is taken: ", std::strerror(errno)));
    m_senders.clear();
    for (const QHostAddress& sender : transport.senders)
        m_senders.push_back(qToBigEndian(sender.toIPv4Address()));
    m_cameraPort = transport.group.isNull() ? transport.serverPort : 0;
    // The camera may still be sending a previous stream. All packets received so far belong to that stream.
    std::set<std::uint32_t> previousSsrcs;
    const QDeadlineTimer end(100);
    std::uint8_t header[12];
    for (ssize_t size = 0; (size = recv(m_handle, header, sizeof header, 0)) >= 0 && !end.hasExpired();)
        if (size == sizeof header)
            previousSsrcs.insert(Rtp::bigEndian32(&header[8]));
    if (transport.group.isNull())
        return previousSsrcs;
    ip_mreq group{};
    group.imr_multiaddr.s_addr = qToBigEndian(transport.group.toIPv4Address());
    if (setsockopt(m_handle, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof group) < 0)
        Common::raise(Common::text("The camera's multicast group can't be joined: ", std::strerror(errno)));
    return previousSsrcs;
}

void StreamPort::openFirewalls() const {
    constexpr std::uint8_t emptyPacket[12] = {0x80};
    sendToCamera(0, emptyPacket);
}

void StreamPort::sendReport(const QByteArray& report) const {
    // By convention, the port for reports follows the one for pictures.
    sendToCamera(1, {reinterpret_cast<const std::uint8_t*>(report.data()), std::size_t(report.size())});
}

void StreamPort::sendToCamera(int portOffset, std::span<const std::uint8_t> datagram) const {
    if (m_cameraPort == 0)
        return;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = qToBigEndian(std::uint16_t(m_cameraPort + portOffset));
    for (const std::uint32_t sender : m_senders) {
        address.sin_addr.s_addr = sender;
        sendto(m_handle, datagram.data(), datagram.size(), 0, reinterpret_cast<const sockaddr*>(&address),
               sizeof address);
    }
}

std::optional<StreamPort::Received> StreamPort::receive(std::span<std::uint8_t> datagram,
                                                        std::chrono::milliseconds timeout) {
    const QDeadlineTimer end(timeout);
    for (;;) {
        sockaddr_in sender{};
        socklen_t senderSize = sizeof sender;
        const ssize_t size = recvfrom(m_handle, datagram.data(), datagram.size(), 0,
                                      reinterpret_cast<sockaddr*>(&sender), &senderSize);
        if (size >= 0 && std::ranges::count(m_senders, sender.sin_addr.s_addr) > 0)
            return Received{std::size_t(size), qFromBigEndian(sender.sin_port)};
        pollfd readable{m_handle, POLLIN, 0};
        // Datagrams from other senders may never stop.
        if (size >= 0 ? end.hasExpired() : poll(&readable, 1, int(end.remainingTime())) <= 0)
            return {};
    }
}
