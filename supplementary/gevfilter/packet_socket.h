#pragma once

#include "supplementary/gevfilter/file_handle.h"
#include "supplementary/gevfilter/socket_entry.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

/// What a network adapter receives, before any firewall: of that the datagrams which match an entry.
class PacketSocket {
public:
    /// One whole datagram of UDP.
    struct Datagram {
        /// Among all that have come
        std::uint64_t number;
        std::uint32_t sourceAddress, destinationAddress;
        std::uint16_t sourcePort, destinationPort;
        std::span<const std::uint8_t> payload;

        bool matches(const SocketEntry& entry) const;
    };

    /// Raises `std::system_error`, as `setEntries` does.
    PacketSocket(int adapterIndex, std::span<const SocketEntry> entries);

    int handle() const { return m_socket.number(); }
    void setEntries(std::span<const SocketEntry> entries);
    /// The number of the next one to come.
    std::uint64_t next() const;
    /// Hands on what is there when it begins. Some of it may have been taken in for earlier entries.
    void receive(const std::function<void(const Datagram&)>& take);

private:
    struct Unmap {
        void operator()(std::byte* blocks) const;
    };

    void makeRing();

    const FileHandle m_socket;
    std::unique_ptr<std::byte, Unmap> m_blocks;
    std::size_t m_nextBlock = 0;
    /// Up to that block
    std::uint64_t m_datagrams = 0;
};
