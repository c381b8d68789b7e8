#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/frame_builder.h"

#include <array>

namespace Rtp {

/// Pictures of JPEG. One with a missing packet is dropped: the next needs none before it.
class JpegFrames : public FrameBuilder {
public:
    void add(const Packet& packet, std::vector<Frame>& frames) override;
    const char* problem() const override;

private:
    /// Whether the packet continues the picture, or begins a new one.
    bool readJpegFrame(const Packet& packet);
    /// Empty when there are none. `data` begins behind them then.
    QByteArray readQuantTables(int quality, Bytes& data);

    bool m_isTooWide = false;
    /// The last ones that came with a quality: later pictures may leave them out.
    std::array<QByteArray, 256> m_quantTables;

    // The picture that is being received
    QByteArray m_payload;
    std::uint32_t m_timestamp = 0;
    /// Where the next packet's scan data belong.
    std::size_t m_nextOffset = 0;
    bool m_hasAllPackets = false;
};

} // namespace Rtp
