#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/rtp_packet.h"

#include <QByteArray>

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

/// Reception of a network camera's pictures, without a socket.
namespace Rtp {

/// That of JPEG, where the stream's description doesn't name the encoding.
constexpr int jpegPayloadType = 26;

/// What was agreed with the camera about its stream.
struct StreamDescription {
    int payloadType;
    /// The parameter sets in the stream's description, as records store them; both or none.
    QByteArray sequenceParameters = {}, pictureParameters = {};
    /// For cameras that send only key frames, and don't mark them so.
    bool allKeyFrames = false;
    bool isJpeg = payloadType == jpegPayloadType;

    /// Reports about the stream come to the same port; their types are others.
    bool includes(int packetType) const { return packetType == payloadType || packetType == 0; }
};

/// A whole frame, as its record stores it.
struct Frame {
    /// H.264: each NAL unit behind 00 00 00 01, without the parameter sets. JPEG: from its SOI on,
    /// without an EOI.
    QByteArray payload;
    bool isKeyFrame;
    /// Only with the key frames of H.264.
    QByteArray sequenceParameters = {}, pictureParameters = {};
};

class FrameBuilder;

/// Makes frames of the packets of one session. The first frame is a key frame.
class Depacketizer {
public:
    explicit Depacketizer(const StreamDescription& stream);
    ~Depacketizer();

    /// Of a datagram, which may hold anything; nothing when that isn't of the stream.
    std::optional<Packet> read(Bytes datagram) const;
    /// The frames that the packet completes: mostly none, at times two. Another source's pictures begin
    /// anew: they don't go on where those before have ended.
    std::vector<Frame> add(Packet packet);
    /// Whether a packet of the stream has been missed since the last call.
    bool takeLoss() { return std::exchange(m_hasLostPackets, false); }
    /// Why no frame comes of the packets, for the user; null when all is well.
    const char* problem() const;

private:
    const StreamDescription m_stream;
    std::unique_ptr<FrameBuilder> m_builder;
    std::optional<std::uint32_t> m_ssrc;
    int m_lastSequenceNumber = -1;
    bool m_hasLostPackets = false;
};

} // namespace Rtp
