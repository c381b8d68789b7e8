#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace Rtp {

using Bytes = std::span<const std::uint8_t>;

struct Packet {
    int payloadType;
    std::uint16_t sequenceNumber;
    /// The same in all packets of a frame.
    std::uint32_t timestamp;
    /// Whose packets these are, among all that reach a port.
    std::uint32_t ssrc;
    /// Marks the last packet of a frame.
    bool marker;
    /// What comes after the header, without padding.
    Bytes payload;
    /// Packets before this one are missing: whoever reads several in a row finds it out.
    bool followsGap = false;
};

/// Nothing when the datagram is none, or its lengths are false.
std::optional<Packet> readPacket(Bytes datagram);

inline std::uint32_t bigEndian16(const std::uint8_t* bytes) {
    return bytes[0] << 8 | bytes[1];
}
inline std::uint32_t bigEndian32(const std::uint8_t* bytes) {
    return bigEndian16(bytes) << 16 | bigEndian16(bytes + 2);
}

} // namespace Rtp
