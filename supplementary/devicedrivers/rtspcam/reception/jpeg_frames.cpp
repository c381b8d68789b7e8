/*
 * Rebuilds JPEG pictures from RTP packets that carry only scan data and a compact description of
 * it. The packet with offset 0 starts a picture: its fields become ordinary JPEG headers, and the
 * data of later packets is appended as long as timestamp and offset continue without a gap. A
 * marked packet ends the picture, which is returned only if nothing was missing. Quantization
 * tables outlive a picture, since later ones may refer to them.
 */
#include "supplementary/devicedrivers/rtspcam/reception/jpeg_frames.h"

#include "supplementary/devicedrivers/rtspcam/reception/jpeg_headers.h"

#include <tuple>
#include <utility>

namespace Rtp {

namespace {

/// Sizes above 2,040 pixels don't fit into the packets. Some cameras then send only the last 8 bits. The
/// results can be recognized, because no camera has pictures of these sizes.
constexpr struct {
    int sentWidth, sentHeight, width, height;
} largeSizes[] = {
    {512, 1440, 2560, 1440}, {512, 1920, 2560, 1920}, {256, 1296, 2304, 1296}, {1792, 112, 3840, 2160}};

} // namespace

void JpegFrames::add(const Packet& packet, std::vector<Frame>& frames) {
    // The call still sees the previous value of `m_hasAllPackets`. After one failure, further
    // packets are therefore rejected until one with offset 0 begins a new picture.
    m_hasAllPackets = readJpegFrame(packet);
    if (!packet.marker)
        return;
    QByteArray payload = std::exchange(m_payload, {});
    if (std::exchange(m_hasAllPackets, false))
        frames.push_back({std::move(payload), true});
}

const char* JpegFrames::problem() const {
    return m_isTooWide
               ? "The camera's JPEG pictures are larger than 2,040 pixels, which RTSP can't describe. Set "
                 "a smaller size in the camera, or H.264."
               : nullptr;
}

bool JpegFrames::readJpegFrame(const Packet& packet) {
    constexpr std::size_t mainHeader = 8, restartHeader = 4;
    Bytes data = packet.payload;
    if (data.size() < mainHeader)
        return false;
    // The offset has 24 bits, in bytes 1 to 3: 01 02 03 gives 66,051.
    const std::size_t offset = data[1] << 16 | bigEndian16(&data[2]);
    const int type = data[4], quality = data[5];
    int width = data[6] * 8, height = data[7] * 8;
    // A width of 2,560 is 320 units of 8 pixels. Its last 8 bits are 64, which arrive as 512.
    for (const auto& size : largeSizes)
        if (width == size.sentWidth && height == size.sentHeight)
            std::tie(width, height) = std::tie(size.width, size.height);
    data = data.subspan(mainHeader);

    int restartInterval = 0;
    if (type >= 64 && type < 128) {
        if (data.size() < restartHeader)
            return false;
        restartInterval = bigEndian16(data.data());
        data = data.subspan(restartHeader);
    }

    if (offset == 0) {
        // Sizes that don't fit into a byte are sent as 0.
        m_isTooWide = width == 0 || height == 0;
        const QByteArray tables = readQuantTables(quality, data);
        if (tables.isEmpty() || m_isTooWide)
            return false;
        m_payload = makeJpegHeaders(type, width, height, tables, restartInterval);
        m_timestamp = packet.timestamp;
        m_nextOffset = 0;
    } else if (!m_hasAllPackets || packet.timestamp != m_timestamp || offset != m_nextOffset) {
        return false;
    }
    // Checked before appending, so the payload never exceeds the limit. The rest of the picture is
    // then rejected too.
    if (m_payload.size() + data.size() > maxFrameSize)
        return false;
    append(m_payload, data);
    m_nextOffset += data.size();
    return true;
}

QByteArray JpegFrames::readQuantTables(int quality, Bytes& data) {
    constexpr std::size_t header = 4;
    constexpr int firstWithTables = 100, dynamicTables = 255;
    if (quality < firstWithTables)
        return makeQuantTables(quality);
    if (data.size() < header)
        return {};
    const std::size_t size = bigEndian16(&data[2]);
    data = data.subspan(header);
    // Without tables, the packet refers to those received earlier for this quality. Quality 255
    // has no fixed tables, so each picture must bring its own.
    if (size == 0)
        return quality == dynamicTables ? QByteArray() : m_quantTables[quality];
    if (size != quantTablesSize || size > data.size())
        return {};
    QByteArray& tables = m_quantTables[quality];
    tables.clear();
    append(tables, data.first(size));
    data = data.subspan(size);
    return tables;
}

} // namespace Rtp
