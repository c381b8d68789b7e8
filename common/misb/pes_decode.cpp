/*
 * Puts the PES packets of one stream together again from transport packets and gives their
 * contents, decoded or as they are, to a receiver function. `push` must get the packets in the
 * order of the stream: `start` begins a PES packet, `append` extends it, and `finish` posts it to
 * `m_thread`, where `deliver` calls the decoder and the receiver. `m_packet` is the one being
 * built and is empty after `finish` until the next `start`. A gap makes it invalid, and it is then
 * dropped as a whole.
 */
#include "common/misb/pes_decode.h"

#include "common/misb/settings.h"
#include "common/misb/transport_stream.h"
#include "common/system/raise.h"

#include <boost/asio/post.hpp>

#include <utility>

namespace {

constexpr std::size_t packetHead = 4, pesHead = 9;
constexpr int maxWaitingPackets = 15; // with more, pictures would be late

constexpr int nextContinuity(int continuity) {
    return (continuity + 1) % 16;
}

constexpr int isFirst = 0x40, hasContent = 0x10, hasAdaptation = 0x20; // in the head

// An adaptation field of 7 bytes, for example, puts the content at 4 + 1 + 7 = 12. The length
// comes from the network, so it is checked before the subtraction could wrap around.
std::span<const std::uint8_t> contentOf(const std::uint8_t* packet) {
    const std::size_t head = packetHead + (packet[3] & hasAdaptation ? 1 + packet[4] : 0);
    if (!(packet[3] & hasContent) || head > transportPacketSize)
        return {};
    return {packet + head, transportPacketSize - head};
}

/// Returns true if the adaptation field fills up the packet. Our own sender only does this in the last packet
/// of a picture, if that isn't full anyway. The first packet of each datagram has an adaptation field, too,
/// but with data.
bool isFilledUp(const std::uint8_t* packet) {
    constexpr int dataSize = 7, hasPrivateData = 0x02;
    return packet[3] & hasAdaptation && !(packet[4] == dataSize && packet[5] == hasPrivateData);
}

/// Returns the time in ticks of 100 ns. The header contains it in ticks of 90 kHz, with marker bits in
/// between.
std::uint64_t readTime(const std::uint8_t* bytes) {
    const std::uint64_t time = std::uint64_t(bytes[0] & 0x0E) << 29 | std::uint64_t(bytes[1]) << 22 |
                               std::uint64_t(bytes[2] & 0xFE) << 14 | std::uint64_t(bytes[3]) << 7 |
                               bytes[4] >> 1;
    // Multiplied first, because dividing by 9 first would lose the remainder: 90000 becomes
    // 10000000, one second.
    return time * 1000 / 9;
}

/// Returns the private data after the times, which only our own sender adds, or null.
const std::uint8_t* findPrivateData(std::span<const std::uint8_t> header, std::size_t at) {
    constexpr struct {
        int flag;
        std::size_t size;
    } fields[] = {{0x20, 6}, {0x10, 3}, {0x08, 1}, {0x04, 1}, {0x02, 2}};
    constexpr int hasExtension = 0x01, hasPrivateData = 0x80;
    for (const auto& [flag, size] : fields)
        at += header[7] & flag ? size : 0;
    // The size is compared first, so that `header[at]` is read only inside the header.
    const bool isThere = header[7] & hasExtension && at + 1 + PesPrivateData::size <= header.size() &&
                         header[at] & hasPrivateData;
    return isThere ? header.data() + at + 1 : nullptr;
}

/// Reads the beginning of a PES packet. Returns nothing if there is none.
std::optional<H264MISBPacket> readPacket(std::span<const std::uint8_t> content) {
    if (content.size() < pesHead || content[0] != 0 || content[1] != 0 || content[2] != 1)
        return {};
    const std::size_t headerSize = pesHead + content[8];
    const std::size_t packetSize = 6 + (content[4] << 8 | content[5]);
    const bool isUnbound = packetSize == 6;
    const std::size_t timesEnd = pesHead + (content[7] & 0x80 ? 5 : 0) + (content[7] & 0x40 ? 5 : 0);
    // Since packets without payload are refused here, an expected size of 0 can only mean that the
    // length is unknown. A length field of 108 with 5 optional bytes gives 114 - 14 = 100 bytes of
    // payload.
    if (headerSize > content.size() || headerSize < timesEnd || (!isUnbound && packetSize <= headerSize))
        return {};

    H264MISBPacket packet{.payload{content.data() + headerSize, content.size() - headerSize},
                          .expectedSize = isUnbound ? 0 : packetSize - headerSize};
    if (content[7] & 0x80)
        packet.timestamp = readTime(content.data() + pesHead);
    if (const std::uint8_t* const found = findPrivateData(content.first(headerSize), timesEnd)) {
        const PesPrivateData data = PesPrivateData::read(found);
        // Replaces the time from the header, which our sender delays by 3000 ticks and wraps at 33
        // bits.
        packet.timestamp = data.timestamp;
        packet.colourCode = data.colour ? H264MISBPacket::Colour : H264MISBPacket::Monochrome;
        packet.width = data.width;
        packet.height = data.height;
        packet.frameIndex = data.counter;
        packet.isFromOurSender = true;
    }
    return packet;
}

} // namespace

DecoderSettings DecoderSettings::read() {
    Common::Settings file(Common::Settings::misbFile(), Common::Settings::IniFormat);
    file.beginGroup("Decoder");
    DecoderSettings settings;
    settings.enableHardware = file.value("EnableHardware", settings.enableHardware);
    settings.enableDecodeOutput = file.value("EnableDecodeOutput", settings.enableDecodeOutput);
    settings.bitStreamSize = file.value("BitStreamSize", settings.bitStreamSize);
    return settings;
}

PESDecode::PESDecode(int id, const DecoderSettings& settings, bool decodes, Receiver receiver)
    : m_id(id),
      m_settings(settings),
      m_decodes(decodes),
      m_receiver(std::move(receiver)),
      m_decoder(id, settings.enableHardware, settings.enableDecodeOutput) {}

template <typename... Parts>
void PESDecode::log(const Parts&... parts) const {
    if (m_settings.enableDecodeOutput)
        Common::report(Common::Log::Information, Common::text("QVMISB:", parts...));
}

// Accepts the stream ids E0 to EF, which are for video, so metadata with FC never begin a picture.
bool PESDecode::beginsPicture(const std::uint8_t* packet) {
    const Bytes content = contentOf(packet);
    return packet[1] & isFirst && content.size() >= pesHead && content[0] == 0 && content[1] == 0 &&
           content[2] == 1 && (content[3] & 0xF0) == 0xE0;
}

void PESDecode::push(const std::uint8_t* packet) {
    const Bytes content = contentOf(packet);
    // Packets without content don't advance the continuity counter, so they must not reach the
    // check in `append`.
    if (content.empty())
        return;
    const int continuity = packet[3] & 0x0F;
    if (packet[1] & isFirst)
        start(content, continuity);
    else
        append(content, continuity, isFilledUp(packet));
}

void PESDecode::start(Bytes content, int continuity) {
    // The end of a packet of unknown length may only show when the next one begins. If the counter
    // doesn't continue here, its last part is missing. This must happen before `m_isUnbound`
    // changes, because `finish` uses it.
    if (m_packet && m_isUnbound) {
        m_packet->isValid = m_packet->isValid && m_packet->continuity == continuity;
        log("Unbound packet is being pushed to queue:", m_packetCounter);
        finish();
    }
    m_hasReportedGap = m_hasReportedLoss = false;
    // An incomplete packet of known length is discarded here. If the new header can't be read,
    // `append` ignores everything up to the next beginning.
    m_packet = readPacket(content);
    if (!m_packet)
        return;
    m_packet->continuity = nextContinuity(continuity);
    m_isUnbound = m_packet->expectedSize == 0;
    log("Frame Index:", m_packet->frameIndex, "DataSize:", m_packet->expectedSize);
    log("Processing first packet index:", m_packet->frameIndex);
    if (!m_isUnbound && m_packet->payload.size() >= m_packet->expectedSize)
        finish();
}

void PESDecode::append(Bytes content, int continuity, bool isFilledUp) {
    const char* const unbound = m_isUnbound ? "Yes" : "No";
    if (!m_packet) {
        if (!std::exchange(m_hasReportedLoss, true))
            log("Data is lost. No new packets have been started. Unbound Packet:", unbound);
        return;
    }
    // The next number follows from the one received, so a single gap is noticed once: after 5 was
    // expected and 7 came, 8 is expected.
    const int expected = std::exchange(m_packet->continuity, nextContinuity(continuity));
    if (continuity != expected) {
        m_packet->isValid = false;
        log("Data is going nowhere. Continuity:", expected, "Actual cont:", continuity);
        if (!std::exchange(m_hasReportedGap, true))
            log("Data going nowhere. Continuity:", continuity, " Unbound Packet:", unbound);
    }
    if (m_packet->payload.size() + content.size() > m_settings.bitStreamSize)
        m_packet->isValid = false;
    // An invalid packet stays in place and swallows the rest of its content until the next
    // `start`.
    if (!m_packet->isValid)
        return;
    m_packet->payload.append(content.data(), content.size());
    // Ending at a filled-up packet saves waiting for the next picture. Other senders may pad
    // anywhere, so this holds only for ours. If the last packet happens to be exactly full,
    // `start` ends the picture.
    if (m_isUnbound ? isFilledUp && m_packet->isFromOurSender
                    : m_packet->payload.size() >= m_packet->expectedSize)
        finish();
}

void PESDecode::finish() {
    H264MISBPacket packet = *std::exchange(m_packet, std::nullopt);
    ++m_packetCounter;
    const std::size_t size = packet.payload.size();
    if (!packet.isValid || size == 0)
        return;
    if (m_isUnbound)
        packet.expectedSize = size;
    if (size > packet.expectedSize) {
        log("Too much data received Frame Index:", packet.frameIndex, "DataSize:", packet.expectedSize,
            "Actual Datasize:", size);
        return;
    }
    // Drops the new packet, not those waiting. The one being decoded counts, too.
    if (m_waiting >= maxWaitingPackets) {
        log("Decoding is too slow. Lost Frame Index:", packet.frameIndex);
        return;
    }
    log("Pushing Frame Index:", packet.frameIndex);
    // Counted before posting, as the task could otherwise finish and subtract first.
    ++m_waiting;
    boost::asio::post(m_thread, [this, packet = std::move(packet)] {
        deliver(packet);
        --m_waiting;
    });
}

// Catches everything from the decoder and the receiver, because an exception that got out would
// skip the decrement of `m_waiting` in `finish`.
void PESDecode::deliver(const H264MISBPacket& packet) {
    try {
        if (std::optional<DecoderFrameInfo> frame = open(packet))
            m_receiver(std::move(*frame));
    } catch (...) {
        Common::report(Common::Log::Warning, Common::text("A picture of stream ", m_id, " is lost. ",
                                                          Common::currentExceptionText()));
    }
    log("Sending packet Frame Index:", packet.frameIndex, "DataSize:", packet.payload.size());
}

std::optional<DecoderFrameInfo> PESDecode::open(const H264MISBPacket& packet) {
    if (m_decodes)
        return m_decoder.decode(packet);
    // The payload is passed on as received, and width and height aren't filled in.
    return DecoderFrameInfo{.colourCode = packet.colourCode,
                            .data = Common::Buffer::create(packet.payload.data(), packet.payload.size()),
                            .timestamp = packet.timestamp};
}
