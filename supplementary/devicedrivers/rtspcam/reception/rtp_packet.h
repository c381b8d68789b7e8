#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace Rtp {

using Bytes = std::span<const std::uint8_t>;

struct Packet {
    int payloadType;
    std::uint16_t sequenceNumber;
    /// Identical in all packets of a frame.
    std::uint32_t timestamp;
    /// Identifies the source of the packet, because several may send to the same port.
    std::uint32_t ssrc;
    /// Marks the last packet of a frame.
    bool marker;
    /// The data after the header, without padding.
    Bytes payload;
    /// True if packets before this one are missing. `Depacketizer::add` sets this, because detecting a gap
    /// requires several packets.
    bool followsGap = false;
};

/// Returns nothing if the datagram isn't an RTP packet or contains invalid lengths.
std::optional<Packet> readPacket(Bytes datagram);

inline std::uint32_t bigEndian16(const std::uint8_t* bytes) {
    return bytes[0] << 8 | bytes[1];
}
inline std::uint32_t bigEndian32(const std::uint8_t* bytes) {
    return bigEndian16(bytes) << 16 | bigEndian16(bytes + 2);
}

} // namespace Rtp
