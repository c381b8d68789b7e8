#pragma once

#include "common/data/byte_array.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/udp.hpp>

#include <algorithm>
#include <vector>

/// Receives a stream that is sent to 127.0.0.1.
class LoopbackReceiver {
public:
    LoopbackReceiver() {
        m_socket.set_option(boost::asio::socket_base::receive_buffer_size(4 << 20));
        m_socket.non_blocking(true);
    }

    int port() const { return m_socket.local_endpoint().port(); }

    /// Returns the datagrams since the last call. On this computer, they arrive immediately.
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

    struct Packet {
        int pid, continuity;
        bool isFirst; ///< the first one of a PES packet or of a table
        Common::ByteArray content;
    };

    /// Returns the datagrams since the last call as transport packets, without their headers.
    std::vector<Packet> packets() {
        std::vector<Packet> all;
        for (const Common::ByteArray& datagram : datagrams())
            for (std::size_t at = 0; at + 188 <= datagram.size(); at += 188) {
                const std::uint8_t* packet = datagram.data() + at;
                const int head = packet[3] & 0x20 ? 5 + packet[4] : 4;
                all.push_back({(packet[1] & 0x1F) << 8 | packet[2],
                               packet[3] & 0x0F,
                               (packet[1] & 0x40) != 0,
                               {packet + head, std::size_t(188 - std::min(head, 188))}});
            }
        return all;
    }

private:
    boost::asio::io_context m_context;
    boost::asio::ip::udp::socket m_socket{m_context, {boost::asio::ip::address_v4::loopback(), 0}};
};
