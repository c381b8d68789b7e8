/*
 * Packs one payload at a time into a PES packet and cuts this into transport packets of equal
 * size, which are collected in datagrams and sent. For each packet, `send` first prepares the
 * optional parts, the PES header and the adaptation field, and `appendPacket` then fills the
 * remaining space with payload. The continuity and PES counters live on between payloads. The code
 * in pes_decode.cpp relies on this layout to notice lost packets and the end of a picture.
 */
#include "common/misb/packetized_elementary_stream.h"

#include "common/misb/transport_stream.h"
#include "common/system/raise.h"

#include <algorithm>

namespace {

// A whole number of packets, so that `send` can compare the size of the datagram with `==`. With
// packets of 188 bytes, this is 64860 bytes, which still fits into a UDP datagram.
constexpr std::size_t maxDatagramSize = 345 * transportPacketSize;
constexpr std::size_t packetHead = 4;

/// The clock that receivers use for playback has 33 bits and a frequency of 90 kHz.
constexpr std::uint64_t timeMask = (1ull << 33) - 1;
constexpr int decodingDelay = 1500, presentationDelay = 3000;

// Converts ticks of 100 ns: 10000000 of them, one second, become 90000. The mask makes the time
// start again at 0 after about 26.5 hours.
std::uint64_t playerTime(std::uint64_t timestamp) {
    return std::uint64_t(double(timestamp) * 0.009) & timeMask;
}

// Spreads the 33 bits over five bytes, with a marker bit of 1 after bits 30, 15 and 0. With the
// prefix 2, the time 90000 becomes 21 00 05 BF 21. A carry beyond bit 32, which adding a delay can
// cause, is dropped.
void appendTime(Common::ByteArray& header, int prefix, std::uint64_t time) {
    const std::uint8_t bytes[] = {
        std::uint8_t(prefix << 4 | (time >> 29 & 0x0E) | 1),
        std::uint8_t(time >> 22),
        std::uint8_t((time >> 14 & 0xFE) | 1),
        std::uint8_t(time >> 7),
        std::uint8_t((time << 1 & 0xFE) | 1),
    };
    header.append(bytes, sizeof bytes);
}

} // namespace

PacketizedElementaryStream::PacketizedElementaryStream(int id, int streamType, int width, int height)
    : m_id(id), m_streamType(streamType), m_width(width), m_height(height) {}

bool PacketizedElementaryStream::isMetadata() const {
    return m_streamType == metadataStreamType;
}

void PacketizedElementaryStream::change(int streamType, int width, int height) {
    m_streamType = streamType;
    m_width = width;
    m_height = height;
}

int PacketizedElementaryStream::send(bool colour, const void* payload, int size, bool randomAccess,
                                     std::uint64_t timestamp, DatagramSender& sender) {
    if (size > maxPayloadSize) {
        Common::report(Common::Log::Warning, Common::text("Stream ", m_id, " can't send ", size,
                                                          " bytes at once, only ", maxPayloadSize, "."));
        return 0;
    }
    const auto* bytes = static_cast<const std::uint8_t*>(payload);
    int sent = 0;
    m_datagram.clear();
    m_datagramIndex = 0;
    for (int position = 0; position < size;) {
        const bool isFirst = position == 0;
        m_pesHeader.clear();
        m_adaptation.clear();
        if (isFirst)
            beginPesPacket(colour, size, timestamp);
        if (m_datagram.empty() && !(isFirst && isMetadata()))
            beginAdaptation(isFirst, randomAccess, playerTime(timestamp));

        const bool isLast = position + int(transportPacketSize - packetHead) >= size;
        position += int(appendPacket(isFirst, bytes + position, size - position));
        if (isLast || m_datagram.size() == maxDatagramSize) {
            sender.send(m_datagram);
            sent += int(m_datagram.size());
            m_datagram.clear();
            ++m_datagramIndex;
        }
    }
    // Changes only now, because the datagrams of a payload must all carry the same number.
    ++m_pesCounter;
    return sent;
}

void PacketizedElementaryStream::beginPesPacket(bool colour, std::size_t size, std::uint64_t timestamp) {
    constexpr std::size_t times = 10, extension = 1 + PesPrivateData::size;
    const bool isVideo = !isMetadata();
    const std::size_t optional = isVideo ? times + extension : times / 2;
    // Counts what follows the length field: three more bytes of the fixed header, the optional
    // fields and the payload. For 100 bytes of metadata, this is 3 + 5 + 100 = 108.
    std::size_t length = 3 + optional + size;
    if (length > 0xFFFF)
        length = 0; // the next packet ends it
    const std::uint8_t head[] = {
        0,
        0,
        1,
        std::uint8_t(isVideo ? 0xE0 : 0xFC),
        std::uint8_t(length >> 8),
        std::uint8_t(length),
        std::uint8_t(isVideo ? 0x80 : 0x84),
        std::uint8_t(isVideo ? 0xC1 : 0x80),
        std::uint8_t(optional),
    };
    m_pesHeader.append(head, sizeof head);

    const std::uint64_t time = playerTime(timestamp);
    // A picture is to be decoded 1500 ticks, about 17 ms, after the clock value sent with it, and
    // shown as much later again. The prefix is 3 if a decoding time follows and 2 if not.
    appendTime(m_pesHeader, isVideo ? 3 : 2, time + presentationDelay);
    if (!isVideo)
        return;
    appendTime(m_pesHeader, 1, time + decodingDelay);
    m_pesHeader.append(0x80); // private data follow
    const PesPrivateData data{timestamp,
                              std::uint8_t(m_id % 100),
                              colour,
                              std::uint16_t(m_width),
                              std::uint16_t(m_height),
                              std::uint16_t(m_pesCounter)};
    m_pesHeader.resize(m_pesHeader.size() + PesPrivateData::size);
    data.write(m_pesHeader.data() + m_pesHeader.size() - PesPrivateData::size);
}

/// Creates the adaptation field for the first packet of a datagram. It contains the numbers of the PES packet
/// and of the datagram. At the beginning of a picture, it also contains the clock.
void PacketizedElementaryStream::beginAdaptation(bool isFirst, bool randomAccess, std::uint64_t time) {
    constexpr std::uint8_t hasRandomAccess = 0x40, hasClock = 0x10, hasPrivateData = 0x02;
    m_adaptation.append(hasPrivateData);
    if (isFirst) {
        m_adaptation[0] |= hasClock | (randomAccess ? hasRandomAccess : 0);
        const std::uint8_t clock[] = {
            std::uint8_t(time >> 25), std::uint8_t(time >> 17),       std::uint8_t(time >> 9),
            std::uint8_t(time >> 1),  std::uint8_t(time << 7 | 0x7E), 0,
        };
        m_adaptation.append(clock, sizeof clock);
    }
    const std::uint32_t counter = qToBigEndian(std::uint32_t(m_pesCounter));
    // Without the clock, the field has 7 bytes: flags, this length and 5 bytes of data.
    // `isFilledUp` in pes_decode.cpp recognizes it by this size, so both must change together.
    m_adaptation.append(sizeof counter + sizeof m_datagramIndex);
    m_adaptation.append(&counter, sizeof counter);
    m_adaptation.append(m_datagramIndex);
}

/// Appends a packet with as much of the payload as fits. Returns how many bytes of the payload this is.
std::size_t PacketizedElementaryStream::appendPacket(bool isFirst, const std::uint8_t* payload,
                                                     std::size_t size) {
    const std::size_t capacity = transportPacketSize - packetHead - m_pesHeader.size() -
                                 (m_adaptation.empty() ? 0 : 1 + m_adaptation.size());
    const std::size_t taken = std::min(capacity, size);
    // If the packet isn't full, fill it by extending the adaptation field. A new one needs a byte for its
    // length. If there is space for more, it also needs a byte for its flags.
    std::size_t padding = capacity - taken;
    const bool isAdapted = !m_adaptation.empty() || padding > 0;
    if (m_adaptation.empty() && padding > 0) {
        // With 10 spare bytes, the length and the flags leave 8 for padding. With only 1, the
        // length byte fills the packet alone and is 0.
        m_adaptation.resize(std::min<std::size_t>(padding - 1, 1));
        padding -= 1 + m_adaptation.size();
    }

    // The upper three bits of the second byte are flags, so `m_id` must be below 0x2000.
    const std::uint8_t head[packetHead] = {
        transportSyncByte,
        std::uint8_t((isFirst ? 0x40 : 0) | m_id >> 8),
        std::uint8_t(m_id),
        std::uint8_t((isAdapted ? 0x30 : 0x10) | m_continuity),
    };
    m_continuity = (m_continuity + 1) % 16;
    m_datagram.append(head, sizeof head);
    if (isAdapted) {
        m_datagram.append(std::uint8_t(m_adaptation.size() + padding));
        m_datagram.append(m_adaptation);
        m_datagram.append(Common::ByteArray(padding, 0xFF));
    }
    m_datagram.append(m_pesHeader);
    m_datagram.append(payload, taken);
    return taken;
}
