#include "common/misb/picture_decoder.h"

#include "common/misb/implementation.h"
#include "common/misb/nal_units.h"
#include "common/system/raise.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace {

constexpr int bytesPerPixel = 3;

bool hasPlaneOfLuma(int pixels) {
    const AVPixFmtDescriptor* const format = av_pix_fmt_desc_get(AVPixelFormat(pixels));
    return format && !(format->flags & AV_PIX_FMT_FLAG_RGB) && format->comp[0].depth == 8 &&
           format->comp[0].step == 1;
}

/// Returns true if the picture has the size that the sender declared. Some senders' pictures are a few rows
/// higher, because they consist of complete macroblocks.
bool hasSize(const AVFrame& picture, int width, int height) {
    return (width == 0 || picture.width == width) &&
           (height == 0 || picture.height == height || picture.height == FFALIGN(height, 16));
}

} // namespace

PictureDecoder::PictureDecoder(int id, bool triesHardware, bool logs)
    : m_id(id), m_triesHardware(triesHardware), m_logs(logs) {}

std::optional<DecoderFrameInfo> PictureDecoder::decode(const H264MISBPacket& packet) {
    const AVFrame* const picture = decodePicture(packet);
    if (!picture || isLate(std::uint64_t(picture->pts), packet.timestamp))
        return {};
    if (!hasSize(*picture, packet.width, packet.height)) {
        closeEngine();
        return {};
    }
    const int height = packet.height ? packet.height : picture->height;
    const Common::BufferHandle rgb = toRgb(*picture, packet.colourCode);
    rgb->setSize(std::uint64_t(bytesPerPixel) * picture->width * height);
    return DecoderFrameInfo{picture->width, height, packet.colourCode, rgb, std::uint64_t(picture->pts)};
}

/// If a key frame is lost, the decoder may return older pictures between newer ones. Returns true for these.
bool PictureDecoder::isLate(std::uint64_t time, std::uint64_t packetTime) {
    // If the sender's clock was set back, the packet is older, too. Then the picture isn't late.
    const bool isLate = time != 0 && time < m_latestTime && m_latestTime < packetTime;
    if (!isLate)
        m_latestTime = time;
    return isLate;
}

const AVFrame* PictureDecoder::decodePicture(const H264MISBPacket& packet) {
    if (!m_engine)
        return openEngine(packet);
    const bool isDecoded =
        m_engine->decode(packet.payload.data(), int(packet.payload.size()), std::int64_t(packet.timestamp));
    return isDecoded ? m_engine->picture() : nullptr;
}

const AVFrame* PictureDecoder::openEngine(const H264MISBPacket& packet) {
    const std::uint8_t* const data = packet.payload.data();
    const std::size_t size = packet.payload.size();
    if (nalUnit(data, size, SequenceParameterSet).empty())
        return nullptr; // don't search for hardware before there is anything to decode
    for (const bool isHardware : {true, false}) {
        if (isHardware && !m_triesHardware)
            continue;
        auto engine = std::make_unique<DecompEngine>(
            isHardware ? AnyHardwareImplementation : SoftwareImplementation, m_id, m_logs);
        // Only use hardware if it returns a picture immediately. Software may have to wait for the next
        // packet.
        if (!engine->init(data, int(size), std::int64_t(packet.timestamp)) ||
            (isHardware && !engine->picture()))
            continue;
        m_engine = std::move(engine);
        m_isHardware = isHardware;
        return m_engine->picture();
    }
    return nullptr;
}

void PictureDecoder::closeEngine() {
    m_engine.reset();
    m_isHardware = false;
}

Common::BufferHandle PictureDecoder::toRgb(const AVFrame& picture, int colourCode) {
    const int stride = bytesPerPixel * picture.width;
    const auto rgb = Common::Buffer::create(std::uint64_t(stride) * picture.height);
    std::uint8_t* to = rgb->getData();
    if (colourCode == H264MISBPacket::Monochrome && hasPlaneOfLuma(picture.format)) {
        // Gray levels are sent as luma, whatever range the stream declares.
        for (int row = 0; row < picture.height; ++row) {
            const std::uint8_t* const luma = picture.data[0] + std::ptrdiff_t(row) * picture.linesize[0];
            for (int column = 0; column < picture.width; ++column, to += bytesPerPixel)
                to[0] = to[1] = to[2] = luma[column];
        }
        return rgb;
    }
    std::uint8_t* const planes[4] = {to};
    const int strides[4] = {stride};
    if (!m_converter.convert(picture, planes, strides))
        Common::raise("The colors of a received picture are unknown.");
    return rgb;
}
