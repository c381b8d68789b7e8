#pragma once

#include "common/data/byte_array.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

#include <vector>

/// The far end of a stream that is sent to 127.0.0.1.
class LoopbackReceiver {
public:
    LoopbackReceiver() {
        m_socket.set_option(boost::asio::socket_base::receive_buffer_size(4 << 20));
        m_socket.non_blocking(true);
    }

    int port() const { return m_socket.local_endpoint().port(); }

    /// What has come since the last call: nothing is on its way for long here.
    std::vector<Common::ByteArray> datagrams() {
        std::vector<Common::ByteArray> received;
        for (;;) {
            Common::ByteArray datagram(65536);
            boost::system::error_code error;
            datagram.resize(
                m_socket.receive(boost::asio::buffer(datagram.data(), datagram.size()), 0, error));
            if (error)
                return received;
            received.push_back(std::move(datagram));
        }
    }

private:
    boost::asio::io_context m_context;
    boost::asio::ip::udp::socket m_socket{m_context, {boost::asio::ip::address_v4::loopback(), 0}};
};
