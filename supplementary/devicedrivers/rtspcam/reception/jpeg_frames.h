#pragma once

#include "supplementary/devicedrivers/rtspcam/reception/frame_builder.h"

#include <array>

namespace Rtp {

/// Assembles JPEG pictures. If a packet is missing, only its picture is dropped, because the next one doesn't
/// depend on it.
class JpegFrames : public FrameBuilder {
public:
    void add(const Packet& packet, std::vector<Frame>& frames) override;
    const char* problem() const override;

private:
    /// Returns true if the packet continues the current picture or begins a new one.
    bool readJpegFrame(const Packet& packet);
    /// Returns the quantization tables, or an empty array if there are none. If `data` begins with the
    /// tables, removes them from it.
    QByteArray readQuantTables(int quality, Bytes& data);

    bool m_isTooWide = false;
    /// The latest tables received for each quality. Later pictures may omit them.
    std::array<QByteArray, 256> m_quantTables;

    // The picture being received
    QByteArray m_payload;
    std::uint32_t m_timestamp = 0;
    /// Offset of the next packet's data in the scan data.
    std::size_t m_nextOffset = 0;
    bool m_hasAllPackets = false;
};

} // namespace Rtp
