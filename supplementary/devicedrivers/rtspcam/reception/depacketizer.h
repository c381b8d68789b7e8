#pragma once

#include <QByteArray>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

/// Reception of a network camera's pictures, without a socket.
namespace Rtp {

/// That of JPEG, where the stream's description doesn't name the encoding.
constexpr int jpegPayloadType = 26;

/// What was agreed with the camera about its stream.
struct Stream {
    int payloadType;
    /// The parameter sets in the stream's description, as records store them; both or none.
    QByteArray partA = {}, partB = {};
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
    QByteArray partA = {}, partB = {};
};

class FrameBuilder;

/// Makes frames of the datagrams of one session. The first frame is a key frame.
class Depacketizer {
public:
    explicit Depacketizer(const Stream& stream);
    ~Depacketizer();

    /// The frames that the datagram completes: mostly none, at times two. It may hold anything:
    /// what isn't of the stream is skipped.
    std::vector<Frame> add(const void* datagram, std::size_t size);
    /// Whether a packet of the stream has been missed since it began.
    bool hasLostPackets() const { return m_hasLostPackets; }
    /// Why no frame comes of the packets, for the user; null when all is well.
    const char* problem() const;

private:
    const Stream m_stream;
    const std::unique_ptr<FrameBuilder> m_builder;
    int m_lastNumber = -1;
    bool m_hasLostPackets = false;
};

} // namespace Rtp
