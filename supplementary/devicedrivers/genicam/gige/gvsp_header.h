#pragma once

#include <QtEndian>

#include <cstddef>
#include <cstdint>
#include <optional>

/// What begins each packet of a GigE Vision stream. The packets of one image are a block: a leader, the
/// payload in pieces, a trailer.
struct GvspHeader {
    static constexpr std::size_t plainSize = 8;
    /// With larger numbers.
    static constexpr std::size_t extendedSize = 20;
    /// Those of IP and UDP before it, which cameras count with a packet's size.
    static constexpr std::size_t networkHeaders = 28;
    static constexpr std::size_t size(bool isExtended) { return isExtended ? extendedSize : plainSize; }

    enum Kind { Other, Leader, Trailer, Payload };

    /// Status reported by the camera. 0: no error.
    std::uint16_t status = 0;
    Kind kind = Other;
    bool isExtended = false;
    /// Counts from 1 on, and again from 1 after `maxBlock`.
    std::uint32_t block = 0;
    /// The leader's is 0, the first payload's 1.
    std::uint32_t packet = 0;

    std::size_t size() const { return size(isExtended); }
    std::uint32_t maxBlockId() const { return isExtended ? 0xFFFFFFFF : 0xFFFF; }
    /// Its block comes right after that one.
    bool follows(std::uint32_t other) const { return block == (other == maxBlockId() ? 1 : other + 1); }
    /// How many blocks are missing between that one and its own.
    std::uint32_t gapAfter(std::uint32_t other) const {
        constexpr std::uint32_t maxGap = 0xFFFF, maxGapAtWraparound = 100;
        const std::uint32_t gap = block > other ? block - other - 1 : maxBlockId() - other + block - 1;
        if (block > other)
            // With such a number something else is wrong, too.
            return gap <= maxGap ? gap : 1;
        // Otherwise the camera was started anew.
        return gap <= maxGapAtWraparound ? gap : 0;
    }

    /// Of a datagram of so many bytes; empty: it is too short.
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
