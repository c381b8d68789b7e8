#pragma once

#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/socket_entry.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

/// Receives packets from a network adapter before any firewall, but only the UDP datagrams that match an
/// entry.
class PacketSocket {
public:
    /// A complete UDP datagram.
    struct Datagram {
        /// Its number among all received datagrams.
        std::uint64_t number;
        std::uint32_t sourceAddress, destinationAddress;
        std::uint16_t sourcePort, destinationPort;
        std::span<const std::uint8_t> payload;

        bool matches(const SocketEntry& entry) const;
    };

    /// Throws `std::system_error` on failure. So does `setEntries`.
    PacketSocket(int adapterIndex, std::span<const SocketEntry> entries);

    int handle() const { return m_socket.number(); }
    void setEntries(std::span<const SocketEntry> entries);
    /// Returns the number that the next datagram will have.
    std::uint64_t next() const;
    /// Calls `take` with each datagram that has already arrived. Some may match only entries that were
    /// removed in the meantime.
    void receive(const std::function<void(const Datagram&)>& take);

private:
    struct Unmap {
        void operator()(std::byte* blocks) const;
    };

    void makeRing();

    const FileHandle m_socket;
    std::unique_ptr<std::byte, Unmap> m_blocks;
    std::size_t m_nextBlock = 0;
    /// Number of datagrams received before the block `m_nextBlock`.
    std::uint64_t m_datagrams = 0;
};
