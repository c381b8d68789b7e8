/*
 * Sends datagrams to one destination over UDP. `open` validates the addresses and prepares the
 * socket, reporting problems as exceptions. Until it has succeeded, `send` silently does nothing.
 */
#include "common/misb/datagram_sender.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/ip/multicast.hpp>

using namespace boost::asio;

void DatagramSender::open(const char* localAddress, const char* destinationAddress, int port) {
    if (port <= 0 || port > 0xFFFF)
        throw boost::system::system_error(error::invalid_argument, "port");
    const ip::address local = ip::make_address(localAddress);
    const ip::udp::endpoint destination(ip::make_address(destinationAddress), std::uint16_t(port));
    if (isOpen())
        throw boost::system::system_error(error::already_open, "open");

    // The member is replaced only after all options have been set, so an exception leaves it
    // unopened.
    ip::udp::socket socket(m_context);
    socket.open(local.is_v4() ? ip::udp::v4() : ip::udp::v6());
    socket.set_option(ip::udp::socket::reuse_address(true));
    if (destination.address().is_multicast()) {
        constexpr int routersOnTheWay = 64;
        // Throws if the local address is IPv6, so multicast requires an IPv4 interface.
        m_interface = local.to_v4();
        socket.set_option(ip::multicast::outbound_interface(m_interface));
        socket.set_option(ip::multicast::hops(routersOnTheWay));
    }
    m_socket = std::move(socket);
    m_destination = destination;
}

void DatagramSender::send(const Common::ByteArray& datagram) {
    if (!isOpen())
        return;
    const const_buffer bytes(datagram.data(), datagram.size());
    boost::system::error_code error;
    m_socket.send_to(bytes, m_destination, 0, error);
    if (!error)
        return;
    // A network adapter that was disconnected comes back as another one, so select it again.
    m_socket.set_option(ip::multicast::outbound_interface(m_interface), error);
    // The error of selecting the adapter is ignored, since this second attempt throws if sending
    // is still impossible.
    m_socket.send_to(bytes, m_destination);
}
