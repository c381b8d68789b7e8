#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

#include <QByteArray>

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

/// Assembles the pictures of network cameras from the received packets. Doesn't use any sockets.
namespace Rtp {

/// The payload type of JPEG if the stream's description doesn't name the encoding.
constexpr int jpegPayloadType = 26;

/// The properties of a stream, as agreed with the camera.
struct StreamDescription {
    int payloadType;
    /// The parameter sets from the stream's description, in the format of records. Either both are set or
    /// none.
    QByteArray sequenceParameters = {}, pictureParameters = {};
    /// For cameras that send only key frames but don't mark them as such.
    bool allKeyFrames = false;
    bool isJpeg = payloadType == jpegPayloadType;

    /// Returns true if packets of this type belong to the stream. Reports about the stream arrive at the same
    /// port, but have other types.
    bool includes(int packetType) const { return packetType == payloadType || packetType == 0; }
};

/// A complete frame, in the format of records.
struct Frame {
    /// For H.264, a start code (00 00 00 01) precedes each NAL unit, and there are no parameter sets. For
    /// JPEG, the data begins with SOI and has no EOI.
    QByteArray payload;
    bool isKeyFrame;
    /// Only set for key frames of H.264.
    QByteArray sequenceParameters = {}, pictureParameters = {};
};

class FrameBuilder;

/// Assembles frames from the packets of one session. The first frame is always a key frame.
class Depacketizer {
public:
    explicit Depacketizer(const StreamDescription& stream);
    ~Depacketizer();

    /// Reads the packet in a datagram, which may contain anything. Returns nothing if it doesn't belong to
    /// the stream.
    std::optional<Packet> read(Bytes datagram) const;
    /// Returns the frames that are completed by this packet: usually none, sometimes two. If the packet comes
    /// from a new source, discards everything from the previous one, because the new pictures don't continue
    /// the old ones.
    std::vector<Frame> add(Packet packet);
    /// Returns true if packets of the stream were lost since the last call.
    bool takeLoss() { return std::exchange(m_hasLostPackets, false); }
    /// Returns a message for the user if the packets contain no usable frames, or null if there is no
    /// problem.
    const char* problem() const;

private:
    const StreamDescription m_stream;
    std::unique_ptr<FrameBuilder> m_builder;
    std::optional<std::uint32_t> m_ssrc;
    int m_lastSequenceNumber = -1;
    bool m_hasLostPackets = false;
};

} // namespace Rtp
