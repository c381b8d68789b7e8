/*
 * Checks the order of a stream's packets and passes them to a builder for the encoding, which puts
 * the frames together. Callers pass each datagram to `read` and then give the packet to `add`,
 * which keeps the state of the current source.
 */
#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"

#include "supplementary/devicedrivers/rtspcam/reception/h264_frames.h"
#include "supplementary/devicedrivers/rtspcam/reception/jpeg_frames.h"

namespace Rtp {

namespace {

std::unique_ptr<FrameBuilder> makeBuilder(const StreamDescription& stream) {
    if (stream.isJpeg)
        return std::make_unique<JpegFrames>();
    return std::make_unique<H264Frames>(stream);
}

} // namespace

Depacketizer::Depacketizer(const StreamDescription& stream)
    : m_stream(stream), m_builder(makeBuilder(stream)) {}

Depacketizer::~Depacketizer() = default;

const char* Depacketizer::problem() const {
    return m_builder->problem();
}

std::optional<Packet> Depacketizer::read(Bytes datagram) const {
    const auto packet = readPacket(datagram);
    return packet && m_stream.includes(packet->payloadType) ? packet : std::nullopt;
}

std::vector<Frame> Depacketizer::add(Packet packet) {
    std::vector<Frame> frames;
    if (packet.ssrc != m_ssrc) {
        m_ssrc = packet.ssrc;
        m_builder = makeBuilder(m_stream);
        m_lastSequenceNumber = -1;
    }
    // A packet that repeats the previous number is ignored, or its data would enter the frame
    // twice.
    if (packet.sequenceNumber == m_lastSequenceNumber)
        return frames;

    // The cast handles the wrap of the 16-bit numbers: after 65535, 0 is expected. The value -1
    // means that there is no previous packet, so the first one never follows a gap.
    packet.followsGap = m_lastSequenceNumber >= 0 &&
                        packet.sequenceNumber != static_cast<std::uint16_t>(m_lastSequenceNumber + 1);
    m_hasLostPackets |= packet.followsGap;
    m_lastSequenceNumber = packet.sequenceNumber;
    m_builder->add(packet, frames);
    return frames;
}

} // namespace Rtp
