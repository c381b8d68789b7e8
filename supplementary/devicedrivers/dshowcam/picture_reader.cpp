#include "supplementary/devicedrivers/dshowcam/picture_reader.h"

#include "common/ffmpeg/messages.h"

#include <algorithm>
#include <cstring>
#include <utility>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace DirectShow {

using Common::checkAllocated;

namespace {

/// Tolerance for the width and height of compressed pictures. FFmpeg rounds the width up to a multiple of 64
/// before counting pixels, and some devices send a few more rows than announced.
constexpr std::int64_t sizeTolerance = 128;

bool hasFullRange(const v4l2_pix_format& source, const SourcePixels& pixels) {
    std::uint32_t quantization = source.quantization;
    if (quantization == V4L2_QUANTIZATION_DEFAULT)
        quantization = V4L2_MAP_QUANTIZATION_DEFAULT(false, source.colorspace, source.ycbcr_enc);
    return pixels.isGray || quantization == V4L2_QUANTIZATION_FULL_RANGE;
}

/// Returns the offset at which the headers of a JPEG picture end. The headers may contain a thumbnail, which
/// is a complete picture itself.
std::size_t headersEnd(const std::uint8_t* jpeg, std::size_t size) {
    constexpr std::uint8_t marker = 0xff, startOfScan = 0xda;
    std::size_t at = 2;
    while (at + 4 <= size && jpeg[at] == marker && jpeg[at + 1] != startOfScan)
        at += 2 + std::size_t(jpeg[at + 2] << 8 | jpeg[at + 3]);
    return std::min(at, size);
}

AVColorSpace colorSpace(const v4l2_pix_format& source) {
    std::uint32_t encoding = source.ycbcr_enc;
    if (encoding == V4L2_YCBCR_ENC_DEFAULT)
        encoding = V4L2_MAP_YCBCR_ENC_DEFAULT(source.colorspace);
    return encoding == V4L2_YCBCR_ENC_709 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}

} // namespace

PictureReader::PictureReader(const v4l2_pix_format& source, const FrameFormat& format)
    : m_source(source),
      m_pixels(*sourcePixels(source.pixelformat)),
      m_format(format),
      m_packet(checkAllocated(av_packet_alloc())),
      m_picture(checkAllocated(av_frame_alloc())) {
    Common::logMessagesOfFfmpeg();
}

void PictureReader::openDecoder() {
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    m_decoder.reset(checkAllocated(avcodec_alloc_context3(codec)));
    // Log errors only as details, because many webcams omit some data in every picture.
    m_decoder->log_level_offset = AV_LOG_TRACE;
    m_decoder->thread_count = 1;
    m_decoder->max_pixels = (m_format.width + sizeTolerance) * (m_format.height + sizeTolerance);
    // With this size, the decoder recognizes that it received a single field, and waits for the other one.
    if (m_hasFields) {
        m_decoder->width = static_cast<int>(m_format.width);
        m_decoder->height = static_cast<int>(m_format.height);
    }
    if (avcodec_open2(m_decoder.get(), codec, nullptr) < 0)
        m_decoder.reset();
}

const AVFrame* PictureReader::read(const std::uint8_t* bytes, std::size_t size) {
    const auto width = static_cast<int>(m_format.width), height = static_cast<int>(m_format.height);
    if (!(isCompressed() ? decode(bytes, size) : refer(bytes, size)))
        return nullptr;
    if ((m_picture->width < width || m_picture->height < height) && !(isCompressed() && enlarge()))
        return nullptr;
    m_picture->width = width;
    m_picture->height = height;
    return m_picture.get();
}

bool PictureReader::decode(const std::uint8_t* bytes, std::size_t size) {
    constexpr std::uint8_t beginning[] = {0xff, 0xd8, 0xff};
    const std::size_t pixels = headersEnd(bytes, size);
    const bool hasFields = memmem(bytes + pixels, size - pixels, beginning, sizeof beginning) != nullptr;
    if (std::exchange(m_hasFields, hasFields) != hasFields || !m_decoder)
        openDecoder();
    // The decoder copies the data and never changes it.
    m_packet->data = const_cast<std::uint8_t*>(bytes);
    m_packet->size = static_cast<int>(size);
    return size > 0 && m_decoder && avcodec_send_packet(m_decoder.get(), m_packet.get()) >= 0 &&
           avcodec_receive_frame(m_decoder.get(), m_picture.get()) >= 0;
}

bool PictureReader::enlarge() {
    const AVFrame& from = *m_picture;
    Common::AvPointer<AVFrame> to(checkAllocated(av_frame_alloc()));
    to->format = from.format;
    to->width = static_cast<int>(m_format.width);
    to->height = static_cast<int>(m_format.height);
    const auto pixels = static_cast<AVPixelFormat>(from.format);
    m_scaler.reset(sws_getCachedContext(m_scaler.release(), from.width, from.height, pixels, to->width,
                                        to->height, pixels, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!m_scaler || av_frame_copy_props(to.get(), &from) < 0 || av_frame_get_buffer(to.get(), 0) < 0 ||
        sws_scale(m_scaler.get(), from.data, from.linesize, 0, from.height, to->data, to->linesize) < 0)
        return false;
    m_picture = std::move(to);
    return true;
}

/// Makes `m_picture` refer to the device's data, without a copy.
bool PictureReader::refer(const std::uint8_t* bytes, std::size_t size) {
    AVFrame& frame = *m_picture;
    av_frame_unref(&frame);
    frame.format = m_pixels.pixels;
    frame.width = static_cast<int>(m_source.width);
    frame.height = static_cast<int>(m_source.height);
    frame.colorspace = colorSpace(m_source);
    frame.color_range = hasFullRange(m_source, m_pixels) ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;

    int minRowSizes[4];
    if (av_image_fill_linesizes(minRowSizes, m_pixels.pixels, frame.width) < 0)
        return false;
    const auto row = std::max<std::int64_t>(m_source.bytesperline, minRowSizes[0]);
    std::int64_t end = 0;
    for (int plane = 0; plane < 4 && minRowSizes[plane] > 0; ++plane) {
        // The rows of all planes are longer than necessary by the same factor.
        const std::int64_t stride = minRowSizes[plane] == minRowSizes[0] ? row : row / 2;
        const auto& layout = *av_pix_fmt_desc_get(m_pixels.pixels);
        const std::int64_t rows =
            plane == 0 ? frame.height : AV_CEIL_RSHIFT(frame.height, layout.log2_chroma_h);
        frame.data[plane] = const_cast<std::uint8_t*>(bytes) + end;
        frame.linesize[plane] = static_cast<int>(stride);
        // The last row may have no padding.
        if (end + stride * (rows - 1) + minRowSizes[plane] > std::int64_t(size))
            return false;
        end += stride * rows;
    }
    return true;
}

} // namespace DirectShow
