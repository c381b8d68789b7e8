#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/frame_builder.h"

#include <map>
#include <optional>

namespace Rtp {

/// Assembles H.264 pictures, each of which consists of one or more NAL units. A picture ends with a marked
/// packet or, if that is lost, before the next timestamp. Some sources mark every slice. Once this is
/// detected, pictures only end before the next timestamp. Others mark every packet. Marks before the first
/// slice and in the middle of a slice are therefore ignored.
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
    /// Adds the unit or units in `units`. Some cameras send a key frame and its parameter sets as one unit
    /// that contains start codes.
    void addUnits(Bytes units);
    void addUnit(Bytes unit);
    void addAggregate(Bytes units);
    void addFragment(Bytes fragment);
    /// Ignores all further fragments of the current unit.
    void closeFragmentedUnit();
    /// Adds the header of a new slice to the picture. Returns false if the unit isn't a slice. `data` is the
    /// data after the header, or the beginning of it.
    bool beginSlice(std::uint8_t header, Bytes data);
    void appendToSlice(Bytes bytes);
    void storeParameterSet(Bytes unit);
    void finish(std::vector<Frame>& frames);

    const bool m_allKeyFrames;
    /// Parameter sets in the format of records. Those from the stream's description are used until the stream
    /// itself has sent both.
    QByteArray m_sequenceParameters, m_pictureParameters;
    QByteArray m_receivedSequenceParameterSet;
    /// By ID. Each picture refers to the set that it needs.
    std::map<std::uint32_t, QByteArray> m_receivedPictureParameterSets;
    /// True if every picture since a key frame was returned, so that the next one can be decoded.
    bool m_canDecodeNextFrame = false;
    /// Timestamp of the first picture that can't be used until a key frame arrives.
    std::optional<std::uint32_t> m_waitingForKeyFrameSince;
    bool m_marksSlices = false;
    /// The camera doesn't set the end bit in the last fragment of a NAL unit. Its marked packets end the
    /// picture even if a unit seems to be incomplete.
    bool m_omitsEndBits = false;
    bool m_wasLastPacketMarked = false;
    /// The picture returned after the latest marked packet. If more slices of this picture follow, the
    /// complete picture is returned again.
    Frame m_marked{};

    // The picture being received
    std::uint32_t m_timestamp = 0;
    QByteArray m_payload;
    /// Information that decoding can begin with this picture, although it isn't marked as a key frame.
    QByteArray m_recoveryPoint;
    bool m_isKeyFrame = false;
    bool m_isTooLarge = false;
    /// True while the last slice is being received in fragments and none of them was lost.
    bool m_isSliceOpen = false;
    /// The received part of a fragmented unit that isn't a slice. Empty if a fragment was lost.
    QByteArray m_openUnit;
};

} // namespace Rtp
