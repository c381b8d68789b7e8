#include "supplementary/devicedrivers/rtspcam/reception/h264_frames.h"

#include "interfaces/compressed_frame.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace Rtp {

namespace {

/// Types of NAL units, and of packets that contain several units or a fragment of one.
enum UnitType {
    Slice = 1,
    KeyFrameSlice = 5,
    Information = 6,
    SequenceParameterSet = 7,
    PictureParameterSet = 8,
    Aggregate = 24,
    Fragment = 28
};

constexpr std::uint8_t typeBits = 0x1f, startBit = 0x80, endBit = 0x40;

const QByteArray startCode("\0\0\0\1", 4);

bool isSlice(std::uint8_t header) {
    const int type = header & typeBits;
    return type == Slice || type == KeyFrameSlice;
}

/// Returns true if a packet with this payload starts a NAL unit, and false if it continues one or is empty.
bool startsUnit(Bytes payload) {
    if (payload.empty())
        return false;
    const bool isFragment = (payload[0] & typeBits) == Fragment;
    return !isFragment || (payload.size() > 1 && payload[1] & startBit);
}

Bytes bytesOf(const QByteArray& array) {
    return {reinterpret_cast<const std::uint8_t*>(array.constData()), std::size_t(array.size())};
}

/// Returns the ID at the beginning of a picture parameter set. It is stored as the binary number ID + 1,
/// which is at most 256. One zero bit precedes this number for each of its digits except the first.
std::uint32_t pictureParameterSetId(Bytes pictureSet) {
    std::uint32_t bits = 0;
    for (std::size_t i = 1; i <= sizeof bits; ++i)
        bits = bits << 8 | (i < pictureSet.size() ? pictureSet[i] : 0);
    const int zeros = std::min(std::countl_zero(bits), 8);
    return (bits >> (31 - 2 * zeros)) - 1;
}

} // namespace

H264Frames::H264Frames(const StreamDescription& stream)
    : m_allKeyFrames(stream.allKeyFrames),
      m_sequenceParameters(stream.sequenceParameters),
      m_pictureParameters(stream.pictureParameters) {}

void H264Frames::add(const Packet& packet, std::vector<Frame>& frames) {
    if (packet.timestamp != m_timestamp) {
        if (isUnitOpen() && !packet.followsGap)
            m_omitsEndBits = true;
        finish(frames);
        m_marked = {};
    }
    m_timestamp = packet.timestamp;
    if (packet.followsGap) {
        // If its middle is missing, the rest of a slice would only cause errors.
        closeFragmentedUnit();
        m_marked = {};
    }
    if (isUnitOpen() && startsUnit(packet.payload)) {
        // No packet was lost, so the previous unit is complete although it has no end bit. If its last packet
        // was marked, so is the picture.
        m_omitsEndBits = true;
        if (m_wasLastPacketMarked)
            endMarkedPicture(frames);
    }

    if (!packet.payload.empty())
        switch (packet.payload[0] & typeBits) {
        case Fragment:
            addFragment(packet.payload);
            break;
        case Aggregate:
            addAggregate(packet.payload.subspan(1));
            break;
        default:
            addUnits(packet.payload);
        }
    if (packet.marker)
        endMarkedPicture(frames);
    m_wasLastPacketMarked = packet.marker;
}

void H264Frames::endMarkedPicture(std::vector<Frame>& frames) {
    const bool mayBeComplete = !m_payload.isEmpty() && (!isUnitOpen() || m_omitsEndBits);
    if (m_marksSlices || !mayBeComplete)
        return;
    m_marked = {m_payload, m_isKeyFrame};
    finish(frames);
}

void H264Frames::addUnits(Bytes units) {
    constexpr std::uint8_t code[] = {0, 0, 1};
    // Don't search slices for start codes: they are long, and no other unit follows them.
    if (isSlice(units[0]))
        return addUnit(units);
    while (!units.empty()) {
        const auto next = std::ranges::search(units, code);
        Bytes unit(units.begin(), next.begin());
        // Most start codes have a fourth byte, a zero at the beginning.
        if (!next.empty() && !unit.empty() && unit.back() == 0)
            unit = unit.first(unit.size() - 1);
        if (!unit.empty())
            addUnit(unit);
        units = Bytes(next.end(), units.end());
    }
}

void H264Frames::addUnit(Bytes unit) {
    const int type = unit[0] & typeBits;
    if (type == SequenceParameterSet || type == PictureParameterSet)
        storeParameterSet(unit);
    else if (CompressedFrame::parseRecoveryPoint(unit) != CompressedFrame::RecoveryPoint::None)
        append(m_recoveryPoint = startCode, unit);
    else if (beginSlice(unit[0], unit.subspan(1)))
        appendToSlice(unit.subspan(1));
    closeFragmentedUnit();
}

void H264Frames::closeFragmentedUnit() {
    m_isSliceOpen = false;
    m_openUnit.clear();
}

void H264Frames::addAggregate(Bytes units) {
    while (units.size() > 2) {
        const std::size_t size = bigEndian16(units.data());
        units = units.subspan(2);
        if (size == 0 || size > units.size())
            return;
        addUnits(units.first(size));
        units = units.subspan(size);
    }
}

void H264Frames::addFragment(Bytes fragment) {
    if (fragment.size() < 2)
        return;
    const std::uint8_t header = fragment[1], unitHeader = (fragment[0] & ~typeBits) | (header & typeBits);
    if (header & startBit) {
        closeFragmentedUnit();
        m_isSliceOpen = beginSlice(unitHeader, fragment.subspan(2));
        if (!m_isSliceOpen)
            m_openUnit = QByteArray(1, char(unitHeader));
    }
    if (m_isSliceOpen)
        appendToSlice(fragment.subspan(2));
    else if (!m_openUnit.isEmpty())
        append(m_openUnit, fragment.subspan(2));
    if (m_openUnit.size() > maxFrameSize) {
        m_isTooLarge = true;
        m_openUnit.clear();
    }
    if (header & endBit) {
        m_omitsEndBits = false;
        const QByteArray units = std::exchange(m_openUnit, {});
        if (!units.isEmpty())
            addUnits(bytesOf(units));
        closeFragmentedUnit();
    }
}

bool H264Frames::beginSlice(std::uint8_t header, Bytes data) {
    if (!isSlice(header))
        return false;
    // A slice begins with its position in the picture. For the first slice, this is a single set bit.
    const bool isFirst = data.empty() || data[0] & 0x80;
    if (!isFirst && m_payload.isEmpty() && !m_marked.payload.isEmpty()) {
        m_marksSlices = true;
        m_payload = m_marked.payload;
        m_isKeyFrame = m_marked.isKeyFrame;
    }
    m_isKeyFrame |= m_allKeyFrames || (header & typeBits) == KeyFrameSlice || !m_recoveryPoint.isEmpty();
    m_payload += std::exchange(m_recoveryPoint, {});
    const std::uint8_t beginning[] = {0, 0, 0, 1, header};
    appendToSlice(beginning);
    return true;
}

void H264Frames::appendToSlice(Bytes bytes) {
    if (m_payload.size() + bytes.size() > maxFrameSize)
        m_isTooLarge = true;
    if (!m_isTooLarge)
        append(m_payload, bytes);
}

void H264Frames::storeParameterSet(Bytes unit) {
    constexpr std::size_t maxSetSize = 4096;
    if (unit.size() > maxSetSize)
        return;
    QByteArray& storedSet = (unit[0] & typeBits) == SequenceParameterSet
                                ? m_receivedSequenceParameterSet
                                : m_receivedPictureParameterSets[pictureParameterSetId(unit)];
    append(storedSet = startCode, unit);
    if (m_receivedSequenceParameterSet.isEmpty() || m_receivedPictureParameterSets.empty())
        return;
    QByteArray pictureSets;
    for (const auto& [number, set] : m_receivedPictureParameterSets)
        pictureSets += set;
    m_sequenceParameters = (m_receivedSequenceParameterSet + startCode).toBase64();
    m_pictureParameters = (pictureSets + startCode).toBase64();
}

void H264Frames::finish(std::vector<Frame>& frames) {
    Frame frame{std::exchange(m_payload, {}), std::exchange(m_isKeyFrame, false)};
    closeFragmentedUnit();
    m_recoveryPoint.clear();
    // The frames up to the next key frame can't be decoded without the dropped one.
    if (std::exchange(m_isTooLarge, false))
        m_canDecodeNextFrame = false;
    else if (!frame.payload.isEmpty() && !m_sequenceParameters.isEmpty() &&
             (frame.isKeyFrame || m_canDecodeNextFrame)) {
        m_canDecodeNextFrame = true;
        if (frame.isKeyFrame) {
            frame.sequenceParameters = m_sequenceParameters;
            frame.pictureParameters = m_pictureParameters;
        }
        frames.push_back(std::move(frame));
        m_waitingForKeyFrameSince.reset();
    } else if (!frame.payload.isEmpty() && !m_waitingForKeyFrameSince) {
        m_waitingForKeyFrameSince = m_timestamp;
    }
}

const char* H264Frames::problem() const {
    // In ticks of the clock that all video streams use. Most cameras send a key frame every second or two.
    constexpr std::uint32_t keyFrameTimeout = 2 * 90'000;
    return m_waitingForKeyFrameSince && m_timestamp - *m_waitingForKeyFrameSince > keyFrameTimeout
               ? "The camera sends pictures, but waits for its next key frame: before that, nothing can be "
                 "shown or recorded. If it takes long, set a shorter distance between key frames in the "
                 "camera: it may be called \"GOP\" or \"I-frame interval\"."
               : nullptr;
}

} // namespace Rtp
