#include "supplementary/devicedrivers/rtspcam/reception/depacketizer.h"

#include "supplementary/devicedrivers/rtspcam/reception/h264_frames.h"
#include "supplementary/devicedrivers/rtspcam/reception/jpeg_frames.h"

namespace Rtp {

namespace {

std::unique_ptr<FrameBuilder> makeBuilder(const Stream& stream) {
    if (stream.isJpeg)
        return std::make_unique<JpegFrames>();
    return std::make_unique<H264Frames>(stream);
}

} // namespace

Depacketizer::Depacketizer(const Stream& stream) : m_stream(stream), m_builder(makeBuilder(stream)) {}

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
    if (packet.source != m_source) {
        m_source = packet.source;
        m_builder = makeBuilder(m_stream);
        m_lastNumber = -1;
    }
    if (packet.number == m_lastNumber)
        return frames;

    packet.followsGap = m_lastNumber >= 0 && packet.number != static_cast<std::uint16_t>(m_lastNumber + 1);
    m_hasLostPackets |= packet.followsGap;
    m_lastNumber = packet.number;
    m_builder->add(packet, frames);
    return frames;
}

} // namespace Rtp
