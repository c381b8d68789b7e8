#pragma once

#include <QtEndian>

#include <cstddef>
#include <cstdint>
#include <optional>

/// The header of each packet in a GigE Vision stream. The packets of one image are a block, which consists of
/// a leader, the payload packets and a trailer.
struct GvspHeader {
    static constexpr std::size_t plainSize = 8;
    /// Size of a header with extended IDs, which allow more blocks and packets.
    static constexpr std::size_t extendedSize = 20;
    /// Size of the IP and UDP headers, which cameras include in the packet size.
    static constexpr std::size_t networkHeaders = 28;
    static constexpr std::size_t size(bool isExtended) { return isExtended ? extendedSize : plainSize; }

    enum Kind { Other, Leader, Trailer, Payload };

    /// Status reported by the camera. 0: no error.
    std::uint16_t status = 0;
    Kind kind = Other;
    bool isExtended = false;
    /// Block ID, or the lower 32 bits of an extended one. Starts at 1. After `maxBlockId()`, 1 is expected
    /// again.
    std::uint32_t block = 0;
    /// Packet ID. The leader has 0, and the first payload packet has 1.
    std::uint32_t packet = 0;

    std::size_t size() const { return size(isExtended); }
    std::uint32_t maxBlockId() const { return isExtended ? 0xFFFFFFFF : 0xFFFF; }
    /// Returns true if this packet's block comes directly after the block `other`.
    bool follows(std::uint32_t other) const { return block == (other == maxBlockId() ? 1 : other + 1); }
    /// Returns the number of blocks that are missing between `other` and this packet's block.
    std::uint32_t gapAfter(std::uint32_t other) const {
        constexpr std::uint32_t maxGap = 0xFFFF, maxGapAtWraparound = 100;
        const std::uint32_t gap = block > other ? block - other - 1 : maxBlockId() - other + block - 1;
        if (block > other)
            // If the gap is larger, something else is wrong, so count only one block.
            return gap <= maxGap ? gap : 1;
        // Otherwise, the numbers haven't wrapped around, but the camera was restarted.
        return gap <= maxGapAtWraparound ? gap : 0;
    }

    /// Reads the header of a datagram. Returns nothing if the datagram is too short.
    static std::optional<GvspHeader> read(const std::uint8_t* bytes, std::size_t datagramSize) {
        constexpr Kind kinds[16] = {Other, Leader, Trailer, Payload, Other, Payload, Payload};
        if (datagramSize < plainSize)
            return std::nullopt;
        GvspHeader header;
        header.status = qFromBigEndian<std::uint16_t>(bytes);
        header.kind = kinds[bytes[4] & 0x0F];
        header.isExtended = (bytes[4] & 0x80) != 0;
        if (datagramSize < header.size())
            return std::nullopt;
        if (header.isExtended) {
            header.block = qFromBigEndian<std::uint32_t>(bytes + 12);
            header.packet = qFromBigEndian<std::uint32_t>(bytes + 16);
        } else {
            header.block = qFromBigEndian<std::uint16_t>(bytes + 2);
            header.packet = qFromBigEndian<std::uint32_t>(bytes + 4) & 0xFFFFFF;
        }
        return header;
    }
};
