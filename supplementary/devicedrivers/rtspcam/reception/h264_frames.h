#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/frame_builder.h"

#include <map>
#include <optional>

namespace Rtp {

/// Pictures of H.264, each of them one or more NAL units. A picture ends with its marked packet, or where
/// that is lost, before the next timestamp. Some sources mark each slice: as soon as that shows, all their
/// pictures end before the next timestamp. Others mark every packet: marks before the first slice and in the
/// middle of a slice are ignored.
class H264Frames : public FrameBuilder {
public:
    explicit H264Frames(const StreamDescription& stream);

    void add(const Packet& packet, std::vector<Frame>& frames) override;
    const char* problem() const override;

private:
    /// Returns true while a NAL unit is being received in fragments: its end bit hasn't arrived yet, and none
    /// of its fragments was lost.
    bool isUnitOpen() const { return m_isSliceOpen || !m_openUnit.isEmpty(); }
    /// Called after a marked packet. Finishes the picture unless the mark may be in the middle of it.
    void endMarkedPicture(std::vector<Frame>& frames);
    /// Some cameras send a key frame and its parameter sets as one unit, with start codes in it.
    void addUnits(Bytes units);
    void addUnit(Bytes unit);
    void addAggregate(Bytes units);
    void addFragment(Bytes fragment);
    /// What belongs to the one whose fragments came last is left out from now on.
    void closeFragmentedUnit();
    /// False for what isn't part of a picture. `data` is what comes behind the header, or the start of it.
    bool beginSlice(std::uint8_t header, Bytes data);
    void appendToSlice(Bytes bytes);
    void storeParameterSet(Bytes unit);
    void finish(std::vector<Frame>& frames);

    const bool m_allKeyFrames;
    /// As records store them, from the stream's description until the stream itself has brought both.
    QByteArray m_sequenceParameters, m_pictureParameters;
    QByteArray m_receivedSequenceParameterSet;
    /// By their numbers: a picture names the one that it needs.
    std::map<std::uint32_t, QByteArray> m_receivedPictureParameterSets;
    /// Every picture since a key frame was handed over: the next one can be decoded.
    bool m_canDecodeNextFrame = false;
    /// When the first picture came that nothing can be done with until a key frame comes.
    std::optional<std::uint32_t> m_waitingForKeyFrameSince;
    bool m_marksSlices = false;
    /// The camera doesn't set the end bit in the last fragment of a NAL unit. Its marked packets end the
    /// picture even if a unit seems to be incomplete.
    bool m_omitsEndBits = false;
    bool m_wasLastPacketMarked = false;
    /// What was handed over at the latest mark, until it is known to be whole: should more of it come, the
    /// picture is handed over again.
    Frame m_marked{};

    // The picture that is being received
    std::uint32_t m_timestamp = 0;
    QByteArray m_payload;
    /// Tells that decoding can begin with this picture, though it is none that is marked so.
    QByteArray m_recoveryPoint;
    bool m_isKeyFrame = false;
    bool m_isTooLarge = false;
    /// More fragments of its last slice are to come, and none was missed.
    bool m_isSliceOpen = false;
    /// What has come of another unit than a slice, under the same conditions.
    QByteArray m_openUnit;
};

} // namespace Rtp
