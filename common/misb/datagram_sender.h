#pragma once

#include "common/data/byte_array.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

/// Sends datagrams to one destination: a single receiver or a multicast group. Throws a
/// `boost::system::system_error` if the network reports an error.
class DatagramSender {
public:
    /// For a multicast group, `localAddress` selects the network interface. This only works with IPv4
    /// addresses.
    void open(const char* localAddress, const char* destinationAddress, int port);
    void close() { m_socket.close(); }
    bool isOpen() const { return m_socket.is_open(); }

    /// Does nothing while closed.
    void send(const Common::ByteArray& datagram);

private:
    boost::asio::io_context m_context;
    boost::asio::ip::udp::socket m_socket{m_context};
    boost::asio::ip::udp::endpoint m_destination;
    boost::asio::ip::address_v4 m_interface; ///< for a multicast group
};
