#pragma once

#include "interfaces/packet_filter.h"
#include "supplementary/gevfilter/file_handle.h"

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
        std::uint32_t sourceAddress, destinationAddress;
        std::uint16_t sourcePort, destinationPort;
        std::span<const std::uint8_t> payload;

        bool matches(const PacketFilter::FilterEntry& entry) const;
    };

    /// Raises `std::system_error`, as `setEntries` does.
    PacketSocket(int adapterIndex, std::span<const PacketFilter::FilterEntry> entries);

    int handle() const { return m_socket.number(); }
    void setEntries(std::span<const PacketFilter::FilterEntry> entries);
    /// Hands on what has come. Some of it may have been taken in for earlier entries.
    void receive(const std::function<void(const Datagram&)>& take);

private:
    struct Unmap {
        void operator()(std::byte* blocks) const;
    };

    void makeRing();

    const FileHandle m_socket;
    std::unique_ptr<std::byte, Unmap> m_blocks;
    std::size_t m_nextBlock = 0;
};
