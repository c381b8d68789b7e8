#include "supplementary/devicedrivers/genicam/gige/image_assembler.h"

#include <algorithm>
#include <cstring>
#include <utility>

ImageAssembler::ImageAssembler(Receiver& receiver, std::size_t imageSize,
                               const std::atomic<std::size_t>& packetSize, bool keepsIncomplete)
    : m_receiver(receiver),
      m_plainSize(imageSize),
      m_packetSize(packetSize),
      m_keepsIncomplete(keepsIncomplete),
      m_imageSize(imageSize) {}

void ImageAssembler::take(const GvspHeader& header, const std::uint8_t* payload, std::size_t size,
                          Time arrival) {
    if (header.block == 0 || header.kind == GvspHeader::Other)
        return;
    if (header.kind == GvspHeader::Leader)
        takeLeader(header, payload, size);
    else if (m_block != 0 && header.follows(m_block))
        // The leader of this block is late or lost.
        begin(header, m_padding);
    if (!m_isOpen || header.block != m_block || header.isExtended != m_isExtended)
        return;
    if (header.kind == GvspHeader::Payload) {
        takePayload(header, payload, size);
    } else if (header.kind == GvspHeader::Trailer && !m_hasTrailer) {
        constexpr std::size_t rowsAt = 4;
        m_hasTrailer = true;
        m_arrival = arrival;
        m_trailerPacket = header.packet;
        // After an error in the camera, such as a full buffer, rows are missing that should have been sent.
        const bool hasRows = header.status == 0 && size >= rowsAt + sizeof(std::uint32_t);
        m_sentRows = hasRows ? qFromBigEndian<quint32>(payload + rowsAt) : 0;
    }
    endIfComplete();
}

void ImageAssembler::takeLeader(const GvspHeader& header, const std::uint8_t* payload, std::size_t size) {
    constexpr std::size_t typeOffset = 2, ticksOffset = 4;
    if (size >= ticksOffset)
        m_payloadType = qFromBigEndian<quint16>(payload + typeOffset);
    const std::uint64_t ticks =
        size >= ticksOffset + sizeof(std::uint64_t) ? qFromBigEndian<quint64>(payload + ticksOffset) : 0;
    // After a restart, the camera counts blocks from 1 again. Only the timestamp distinguishes such a block
    // from a repeated one.
    const bool isKnown = header.block == m_block && (!m_hasLeader || ticks == m_cameraTicks);
    const Leader leader{header.block, ticks};
    if (!isKnown && std::find(m_leaders.begin(), m_leaders.end(), leader) != m_leaders.end())
        return;
    m_leaders[m_nextLeader++ % m_leaders.size()] = leader;
    const RowPadding padding = RowPadding::fromLeader({payload, size}, std::endian::big, m_plainSize);
    if (!isKnown)
        begin(header, padding);
    else if (padding != m_padding && m_isOpen)
        // The packets received so far are at the wrong position, so discard them.
        beginReception(padding);
    m_hasLeader = true;
    m_cameraTicks = ticks;
}

void ImageAssembler::begin(const GvspHeader& header, const RowPadding& padding) {
    if (header.follows(m_block))
        countGap();
    end();
    m_isOpen = true;
    m_isExtended = header.isExtended;
    m_block = header.block;
    m_gap = m_countedBlock != 0 ? header.gapAfter(m_countedBlock) : 0;
    if (m_countedBlock == 0 || header.follows(m_countedBlock))
        countGap();
    m_hasLeader = false;
    m_hasTrailer = false;
    beginReception(padding);
}

void ImageAssembler::beginReception(const RowPadding& padding) {
    m_padding = padding;
    m_imageSize = m_plainSize + padding.size();
    m_image = m_receiver.beginImage(padding);
    m_isReceived.clear();
    m_missingBytes = m_imageSize;
    m_nextPacket = 1;
}

void ImageAssembler::end() {
    // If no other packet has confirmed the block ID, there may have been no such image. If there was, it is
    // part of the next gap.
    if (!std::exchange(m_isOpen, false) || m_gap)
        return;
    if (!m_keepsIncomplete || m_isReceived.empty())
        return m_receiver.loseImages(1);
    clearMissing();
    m_receiver.endImage(m_hasTrailer ? m_arrival : Time::clock::now(), m_hasLeader ? m_cameraTicks : 0,
                        false);
}

void ImageAssembler::countGap() {
    if (!m_gap)
        return;
    if (*m_gap != 0)
        m_receiver.loseImages(*m_gap);
    m_gap.reset();
    m_countedBlock = m_block;
}

void ImageAssembler::clearMissing() {
    for (std::size_t packet = 1; packet < m_isReceived.size(); ++packet)
        if (const Slot slot = slotOf(std::uint32_t(packet)); slot.data && !m_isReceived[packet])
            std::memset(slot.data, 0, slot.size);
}

void ImageAssembler::finish() {
    // An image that is interrupted by the end of the stream doesn't count as lost.
    if (m_hasTrailer)
        end();
    m_isOpen = false;
}

void ImageAssembler::endIfComplete() {
    if (!m_hasLeader || !m_hasTrailer || !m_image)
        return;
    if (m_missingBytes != 0) {
        if (!isEarlyEnd())
            return;
        m_padding.clearUnsentRows(m_image, m_sentRows, m_plainSize);
    }
    m_isOpen = false;
    m_receiver.endImage(m_arrival, m_cameraTicks, true);
}

/// Returns true if the camera ended the image early, and all packets that it sent have arrived.
bool ImageAssembler::isEarlyEnd() const {
    constexpr std::uint16_t chunkDataBit = 0x4000;
    const auto receivedPackets = std::count(m_isReceived.begin(), m_isReceived.end(), true);
    const std::size_t receivedBytes = m_imageSize - m_missingBytes;
    if (receivedPackets + 1 != m_trailerPacket ||
        !m_padding.isEarlyEnd(m_sentRows, receivedBytes, m_plainSize))
        return false;
    // Only chunk data may follow the rows. Otherwise the number of rows is wrong.
    return (m_payloadType & chunkDataBit) != 0 ||
           receivedBytes <= m_padding.sentSize(m_sentRows, m_plainSize);
}

// Payload

void ImageAssembler::takePayload(const GvspHeader& header, const std::uint8_t* payload, std::size_t size) {
    if (header.packet == 0 || size == 0 || !m_image)
        return;
    learnPayloadSize(header, size);
    Slot slot = slotOf(header.packet);
    if (!slot.data || (!m_isReceived.empty() && m_isReceived[slot.packet]))
        return;
    if (size < slot.size) {
        // Only the last packet of an image that ended early is shorter than its slot, so clear the rest.
        std::memset(slot.data + size, 0, slot.size - size);
        slot.size = size;
    }
    std::memcpy(slot.data, payload, slot.size);
    markReceived(slot);
}

/// Updates `m_payloadSize` if this packet shows that it is wrong. All packets of an image have that size,
/// except the last one, which may be smaller.
void ImageAssembler::learnPayloadSize(const GvspHeader& header, std::size_t size) {
    const std::size_t headers = GvspHeader::networkHeaders + header.size();
    if (m_payloadSize == 0 && m_packetSize > headers)
        m_payloadSize = m_packetSize - headers;
    const bool isLast = std::uint64_t(header.packet - 1) * m_payloadSize + size >= m_imageSize;
    // If the camera ends an image early, a smaller packet comes after the others. But if it is the first to
    // arrive, all packets are smaller than the camera announced.
    const bool isEarlyLast = !m_isReceived.empty() && header.packet + 1 >= m_nextPacket;
    if (size == m_payloadSize || (size < m_payloadSize && (isLast || isEarlyLast)))
        return;
    m_payloadSize = size;
    // The packets received so far are at the wrong position, so discard them.
    m_isReceived.clear();
    m_missingBytes = m_imageSize;
}

/// Returns the slot of a packet. It has no data if the packet lies after the end of the image, because such
/// packets aren't needed.
ImageAssembler::Slot ImageAssembler::slotOf(std::uint32_t packet) const {
    const std::uint64_t offset = std::uint64_t(packet - 1) * m_payloadSize;
    if (offset >= m_imageSize)
        return {};
    return {m_image + offset, std::min<std::size_t>(m_payloadSize, m_imageSize - offset), m_block, packet,
            m_isExtended};
}

void ImageAssembler::markReceived(const Slot& slot) {
    countGap();
    if (m_isReceived.empty())
        m_isReceived.resize((m_imageSize + m_payloadSize - 1) / m_payloadSize + 1);
    m_nextPacket = std::max(m_nextPacket, slot.packet + 1);
    if (m_isReceived[slot.packet])
        return;
    m_isReceived[slot.packet] = true;
    m_missingBytes -= slot.size;
}

// Packets received in their slot

ImageAssembler::Slot ImageAssembler::nextSlot(std::uint32_t ahead) const {
    if (!m_isOpen || m_isReceived.empty())
        return {};
    const Slot slot = slotOf(m_nextPacket + ahead);
    return slot.data && !m_isReceived[slot.packet] ? slot : Slot{};
}

bool ImageAssembler::Slot::isFor(const GvspHeader& header, std::size_t payloadSize) const {
    return header.kind == GvspHeader::Payload && header.block == block && header.packet == packet &&
           header.isExtended == isExtended && payloadSize == size;
}

void ImageAssembler::takeInPlace(const Slot& slot) {
    // Another image may have begun in the meantime.
    if (!m_isOpen || slot != slotOf(slot.packet))
        return;
    markReceived(slot);
    endIfComplete();
}
