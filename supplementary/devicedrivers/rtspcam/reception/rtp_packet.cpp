/*
 * Splits a datagram into the RTP header fields and a payload that still points into the datagram,
 * so the buffer must outlive the packet.
 */
#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

namespace Rtp {

std::optional<Packet> readPacket(Bytes datagram) {
    constexpr std::size_t fixedHeader = 12, extensionHeader = 4;
    if (datagram.size() < fixedHeader || datagram[0] >> 6 != 2)
        return std::nullopt;

    // After the fixed header, there may be a list of sources and an extension.
    std::size_t header = fixedHeader + 4 * (datagram[0] & 0x0f);
    if (datagram[0] & 0x10) {
        if (header + extensionHeader > datagram.size())
            return std::nullopt;
        // The extension gives its length in units of 4 bytes, without its own header: 2 means 4 +
        // 8 bytes.
        header += extensionHeader + 4 * bigEndian16(&datagram[header + 2]);
    }
    // The last byte counts the padding, including itself.
    const std::size_t padding = datagram[0] & 0x20 ? datagram.back() : 0;
    if (header + padding > datagram.size())
        return std::nullopt;

    return Packet{datagram[1] & 0x7f,        static_cast<std::uint16_t>(bigEndian16(&datagram[2])),
                  bigEndian32(&datagram[4]), bigEndian32(&datagram[8]),
                  (datagram[1] & 0x80) != 0, datagram.subspan(header, datagram.size() - header - padding)};
}

} // namespace Rtp
