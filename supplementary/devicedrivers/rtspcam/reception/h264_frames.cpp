#include "supplementary/devicedrivers/rtspcam/reception/h264_frames.h"

#include "interfaces/compressed_frame.h"

#include <utility>

namespace Rtp {

namespace {

/// The types of NAL units, and those of packets that hold several units or a part of one.
enum UnitType {
    Slice = 1,
    KeyFrameSlice = 5,
    Information = 6,
    SequenceSet = 7,
    PictureSet = 8,
    Aggregate = 24,
    Fragment = 28
};

constexpr std::uint8_t typeBits = 0x1f, startBit = 0x80, endBit = 0x40;

const QByteArray startCode("\0\0\0\1", 4);

} // namespace

H264Frames::H264Frames(const Stream& stream)
    : m_allKeyFrames(stream.allKeyFrames), m_partA(stream.partA), m_partB(stream.partB) {}

void H264Frames::add(const Packet& packet, std::vector<Frame>& frames) {
    if (packet.timestamp != m_timestamp)
        finish(frames);
    m_timestamp = packet.timestamp;
    // Without its middle, the rest of a slice only does harm.
    if (packet.followsGap)
        m_isSliceOpen = false;

    if (!packet.payload.empty())
        switch (packet.payload[0] & typeBits) {
        case Fragment:
            addFragment(packet.payload);
            break;
        case Aggregate:
            addAggregate(packet.payload.subspan(1));
            break;
        default:
            addUnit(packet.payload);
        }
    if (packet.marker)
        finish(frames);
}

void H264Frames::addUnit(Bytes unit) {
    const int type = unit[0] & typeBits;
    if (type == SequenceSet || type == PictureSet)
        storeParameterSet(unit);
    else if (CompressedFrame::recoveryIn(unit) != CompressedFrame::Recovery::None)
        append(m_recoveryPoint = startCode, unit);
    else if (beginSlice(unit[0]))
        appendToSlice(unit.subspan(1));
    m_isSliceOpen = false;
}

void H264Frames::addAggregate(Bytes units) {
    while (units.size() > 2) {
        const std::size_t size = bigEndian16(units.data());
        units = units.subspan(2);
        if (size == 0 || size > units.size())
            return;
        addUnit(units.first(size));
        units = units.subspan(size);
    }
}

void H264Frames::addFragment(Bytes fragment) {
    if (fragment.size() < 2)
        return;
    const std::uint8_t header = fragment[1];
    if (header & startBit)
        m_isSliceOpen = beginSlice((fragment[0] & ~typeBits) | (header & typeBits));
    if (m_isSliceOpen)
        appendToSlice(fragment.subspan(2));
    if (header & endBit)
        m_isSliceOpen = false;
}

bool H264Frames::beginSlice(std::uint8_t header) {
    const int type = header & typeBits;
    if (type != Slice && type != KeyFrameSlice)
        return false;
    m_isKeyFrame |= m_allKeyFrames || type == KeyFrameSlice || !m_recoveryPoint.isEmpty();
    m_payload += std::exchange(m_recoveryPoint, {});
    const std::uint8_t beginning[] = {0, 0, 0, 1, header};
    appendToSlice(beginning);
    return true;
}

void H264Frames::appendToSlice(Bytes bytes) {
    if (m_payload.size() + bytes.size() > sizeLimit)
        m_isTooLarge = true;
    if (!m_isTooLarge)
        append(m_payload, bytes);
}

void H264Frames::storeParameterSet(Bytes unit) {
    QByteArray bytes = startCode;
    append(bytes, unit);
    bytes += startCode;
    ((unit[0] & typeBits) == SequenceSet ? m_receivedA : m_receivedB) = bytes.toBase64();
    if (!m_receivedA.isEmpty() && !m_receivedB.isEmpty()) {
        m_partA = m_receivedA;
        m_partB = m_receivedB;
    }
}

void H264Frames::finish(std::vector<Frame>& frames) {
    Frame frame{std::exchange(m_payload, {}), std::exchange(m_isKeyFrame, false)};
    m_isSliceOpen = false;
    m_recoveryPoint.clear();
    // What follows needs the dropped one, up to the next key frame.
    if (std::exchange(m_isTooLarge, false))
        m_isFollowed = false;
    else if (!frame.payload.isEmpty() && !m_partA.isEmpty() && (frame.isKeyFrame || m_isFollowed)) {
        m_isFollowed = true;
        if (frame.isKeyFrame) {
            frame.partA = m_partA;
            frame.partB = m_partB;
        }
        frames.push_back(std::move(frame));
        m_waitsSince.reset();
    } else if (!frame.payload.isEmpty() && !m_waitsSince) {
        m_waitsSince = m_timestamp;
    }
}

const char* H264Frames::problem() const {
    constexpr std::uint32_t longestWait = 10 * 90'000; // by the clock of all video streams
    return m_waitsSince && m_timestamp - *m_waitsSince > longestWait
               ? "The camera has sent no key frame for ten seconds, and nothing can be shown before one "
                 "comes. Set a shorter distance between key frames in the camera: it may be called \"GOP\" "
                 "or \"I-frame interval\"."
               : nullptr;
}

} // namespace Rtp
