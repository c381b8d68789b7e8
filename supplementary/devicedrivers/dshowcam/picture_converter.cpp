#include "supplementary/devicedrivers/dshowcam/picture_converter.h"

#include <algorithm>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace DirectShow {

using Common::avAllocated;

namespace {

bool hasFullRange(const v4l2_pix_format& source, const SourcePixels& pixels) {
    std::uint32_t quantization = source.quantization;
    if (quantization == V4L2_QUANTIZATION_DEFAULT)
        quantization = V4L2_MAP_QUANTIZATION_DEFAULT(false, source.colorspace, source.ycbcr_enc);
    return pixels.isGray || quantization == V4L2_QUANTIZATION_FULL_RANGE;
}

AVColorSpace colorSpace(const v4l2_pix_format& source) {
    std::uint32_t encoding = source.ycbcr_enc;
    if (encoding == V4L2_YCBCR_ENC_DEFAULT)
        encoding = V4L2_MAP_YCBCR_ENC_DEFAULT(source.colorspace);
    return encoding == V4L2_YCBCR_ENC_709 ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}

/// Each pixel, or byte, is what `write` makes of the picture's.
template <typename Pixel, typename Write>
void copyRows(const AVFrame& picture, std::uint8_t* top, std::ptrdiff_t stride, std::size_t count,
              Write write) {
    for (int y = 0; y < picture.height; ++y) {
        const auto* from =
            reinterpret_cast<const Pixel*>(picture.data[0] + std::ptrdiff_t(y) * picture.linesize[0]);
        std::transform(from, from + count, reinterpret_cast<Pixel*>(top + y * stride), write);
    }
}

} // namespace

PictureConverter::PictureConverter(const v4l2_pix_format& source, const FrameFormat& format)
    : m_source(source),
      m_pixels(*sourcePixels(source.pixelformat)),
      m_format(format),
      m_packet(avAllocated(av_packet_alloc())),
      m_picture(avAllocated(av_frame_alloc())),
      m_converter(format.type->pixels) {
    if (!m_pixels.isCompressed())
        return;
    const AVCodec* const codec = avcodec_find_decoder(AV_CODEC_ID_MJPEG);
    m_decoder.reset(avAllocated(avcodec_alloc_context3(codec)));
    // Many webcams leave something out, picture after picture.
    m_decoder->log_level_offset = AV_LOG_TRACE;
    m_decoder->max_pixels = std::int64_t(format.width) * format.height;
    if (avcodec_open2(m_decoder.get(), codec, nullptr) < 0)
        m_decoder.reset();
}

bool PictureConverter::decode(const std::uint8_t* picture, std::size_t size) {
    // The decoder copies what it reads.
    m_packet->data = const_cast<std::uint8_t*>(picture);
    m_packet->size = static_cast<int>(size);
    return size > 0 && m_decoder && avcodec_send_packet(m_decoder.get(), m_packet.get()) >= 0 &&
           avcodec_receive_frame(m_decoder.get(), m_picture.get()) >= 0;
}

/// Makes `m_picture` a frame on the device's own pixels.
bool PictureConverter::refer(const std::uint8_t* picture, std::size_t size) {
    AVFrame& frame = *m_picture;
    av_frame_unref(&frame);
    frame.format = m_pixels.pixels;
    frame.width = static_cast<int>(m_source.width);
    frame.height = static_cast<int>(m_source.height);
    frame.colorspace = colorSpace(m_source);
    frame.color_range = hasFullRange(m_source, m_pixels) ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;

    int least[4];
    if (av_image_fill_linesizes(least, m_pixels.pixels, frame.width) < 0)
        return false;
    const auto row = std::max<std::int64_t>(m_source.bytesperline, least[0]);
    std::int64_t end = 0;
    for (int plane = 0; plane < 4 && least[plane] > 0; ++plane) {
        // Rows of all planes are longer than they need be by the same factor.
        const std::int64_t stride = least[plane] == least[0] ? row : row / 2;
        const auto& layout = *av_pix_fmt_desc_get(m_pixels.pixels);
        const std::int64_t rows =
            plane == 0 ? frame.height : AV_CEIL_RSHIFT(frame.height, layout.log2_chroma_h);
        frame.data[plane] = const_cast<std::uint8_t*>(picture) + end;
        frame.linesize[plane] = static_cast<int>(stride);
        // The last row may end with its pixels.
        if (end + stride * (rows - 1) + least[plane] > std::int64_t(size))
            return false;
        end += stride * rows;
    }
    return true;
}

bool PictureConverter::convert(const std::uint8_t* picture, std::size_t size, bool flips, std::uint8_t* frame,
                               std::size_t rowDistance) {
    if (!(m_pixels.isCompressed() ? decode(picture, size) : refer(picture, size)) ||
        std::uint32_t(m_picture->width) != m_format.width ||
        std::uint32_t(m_picture->height) != m_format.height)
        return false;

    std::uint8_t* const top = flips ? frame + rowDistance * (m_format.height - 1) : frame;
    const auto stride = static_cast<std::ptrdiff_t>(rowDistance) * (flips ? -1 : 1);
    const PixelType& type = *m_format.type;
    const bool keepsRange = m_picture->color_range != AVCOL_RANGE_JPEG || m_pixels.isGray;

    if (type.isDeepGray()) {
        const auto mask = static_cast<std::uint16_t>((1u << type.bitDepth) - 1);
        copyRows<std::uint16_t>(*m_picture, top, stride, m_format.width,
                                [mask](std::uint16_t sample) -> std::uint16_t { return sample & mask; });
    } else if (m_pixels.pixels == type.pixels && keepsRange) {
        copyRows<std::uint8_t>(*m_picture, top, stride, m_format.rowSize(),
                               [](std::uint8_t byte) { return byte; });
    } else if (m_pixels.pixels == AV_PIX_FMT_YUYV422 && type.pixels == AV_PIX_FMT_UYVY422 && keepsRange) {
        copyRows<std::uint16_t>(*m_picture, top, stride, m_format.width,
                                [](std::uint16_t pair) -> std::uint16_t { return pair << 8 | pair >> 8; });
    } else {
        std::uint8_t* const planes[4]{top};
        const int strides[4]{static_cast<int>(stride)};
        return m_converter.convert(*m_picture, planes, strides);
    }
    return true;
}

bool isMostlyZero(const std::uint8_t* frame, const FrameFormat& format) {
    constexpr std::uint32_t largest = 100;
    const std::uint32_t width = std::min(format.width, largest), height = std::min(format.height, largest);
    const std::size_t left = (format.width - width) / 2, top = (format.height - height) / 2;
    const std::uint32_t bytesPerPixel = format.type->bytesPerPixel;
    // A fourth one belongs to no colour.
    const std::uint32_t colors = std::min(bytesPerPixel, 3u);
    std::size_t zeros = 0;
    for (std::size_t y = 0; y < height; ++y) {
        const std::uint8_t* pixel = frame + (top + y) * format.rowSize() + left * bytesPerPixel;
        for (std::size_t x = 0; x < width; ++x, pixel += bytesPerPixel)
            zeros += std::count(pixel, pixel + colors, 0);
    }
    return zeros >= std::size_t(width) * height * colors * 4 / 5;
}

} // namespace DirectShow
