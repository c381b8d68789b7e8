/*
 * Builds a table section with its checksum and cuts it into transport packets on each send, so one
 * build can be sent repeatedly.
 */
#include "common/misb/table_section.h"

#include "common/misb/transport_stream.h"

#include <algorithm>

void TableSection::build(std::uint8_t tableId, int number, int version, const Common::ByteArray& content) {
    constexpr std::size_t sizeAfterLengthField = 5, crcSize = 4;
    // Counts only what follows the length field: 1012 bytes of content give 1021, or 0x3FD, stored
    // as 0xB3 0xFD.
    const std::size_t length = sizeAfterLengthField + content.size() + crcSize;
    const std::uint8_t head[] = {
        tableId,
        std::uint8_t(0xB0 | length >> 8),
        std::uint8_t(length),
        std::uint8_t(number >> 8),
        std::uint8_t(number),
        std::uint8_t(0xC1 | (version % 32) << 1),
        0, // the first section
        0, // and the last one
    };
    m_section.clear();
    m_section.append(head, sizeof head);
    m_section.append(content);
    // Big-endian in memory, so that a checksum over the whole section gives 0.
    const std::uint32_t crc = qToBigEndian(sectionCrc(m_section.data(), m_section.size()));
    m_section.append(&crc, crcSize);
}

void TableSection::send(int pid, DatagramSender& sender) {
    for (std::size_t sent = 0; sent < m_section.size();) {
        // Continues across calls, because receivers take a gap in this counter for lost packets.
        m_continuity = (m_continuity + 1) % 16;
        const bool isFirst = sent == 0;
        const std::uint8_t head[] = {
            transportSyncByte,
            std::uint8_t((isFirst ? 0x40 : 0) | pid >> 8),
            std::uint8_t(pid),
            std::uint8_t(0x10 | m_continuity),
            0, // the section begins immediately
        };
        // Only the first packet has the fifth byte, so a 200-byte section is split into 183 and 17
        // bytes.
        Common::ByteArray packet(head, isFirst ? sizeof head : sizeof head - 1);
        const std::size_t piece = std::min(m_section.size() - sent, transportPacketSize - packet.size());
        packet.append(m_section.data() + sent, piece);
        // Fills up the last packet, here with 167 bytes.
        packet.append(Common::ByteArray(transportPacketSize - packet.size(), 0xFF));
        sender.send(packet);
        sent += piece;
    }
}
