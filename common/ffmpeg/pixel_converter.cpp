#include "common/ffmpeg/pixel_converter.h"

#include <algorithm>
#include <cstdlib>

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace Common {

namespace {

/// The scaler always writes this many pixels of a row at a time, even beyond the end of the row.
constexpr int writtenAtOnce = 16;

/// Returns the usual name for formats that differ only in using the full range of values. The frame also
/// contains this information.
AVPixelFormat plainFormat(int format) {
    switch (format) {
    case AV_PIX_FMT_YUVJ411P:
        return AV_PIX_FMT_YUV411P;
    case AV_PIX_FMT_YUVJ420P:
        return AV_PIX_FMT_YUV420P;
    case AV_PIX_FMT_YUVJ422P:
        return AV_PIX_FMT_YUV422P;
    case AV_PIX_FMT_YUVJ440P:
        return AV_PIX_FMT_YUV440P;
    case AV_PIX_FMT_YUVJ444P:
        return AV_PIX_FMT_YUV444P;
    default:
        return AVPixelFormat(format);
    }
}

/// Copies the first `width` columns, as far as both pictures have them. For rows of 4:2:2 with an odd width,
/// FFmpeg assumes an additional pixel.
void copyPlanes(const AVFrame& from, int width, std::uint8_t* const* planes, const int* strides) {
    const auto format = AVPixelFormat(from.format);
    const int chromaShift = av_pix_fmt_desc_get(format)->log2_chroma_h;
    for (int plane = 0; plane < av_pix_fmt_count_planes(format); ++plane) {
        const int size = std::min(av_image_get_linesize(format, width, plane), std::abs(strides[plane]));
        const int rows = plane == 1 || plane == 2 ? AV_CEIL_RSHIFT(from.height, chromaShift) : from.height;
        av_image_copy_plane(planes[plane], strides[plane], from.data[plane], from.linesize[plane], size,
                            rows);
    }
}

} // namespace

void PixelConverter::prepare(const AVFrame& from) {
    const bool fullRange = from.color_range == AVCOL_RANGE_JPEG;
    const std::tuple source(from.width, from.height, plainFormat(from.format), int(from.colorspace),
                            fullRange);
    if (m_scaler && source == m_source)
        return;
    m_source = source;
    m_scaler.reset(sws_getContext(from.width, from.height, plainFormat(from.format), from.width, from.height,
                                  m_to, SWS_BILINEAR, nullptr, nullptr, nullptr));
    if (!m_scaler)
        return;
    int *inverse, *table;
    int inputRange, outputRange, brightness, contrast, saturation;
    if (sws_getColorspaceDetails(m_scaler.get(), &inverse, &inputRange, &table, &outputRange, &brightness,
                                 &contrast, &saturation) >= 0)
        sws_setColorspaceDetails(m_scaler.get(), sws_getCoefficients(from.colorspace), fullRange, table,
                                 outputRange, brightness, contrast, saturation);
}

bool PixelConverter::convert(const AVFrame& from, std::uint8_t* const* planes, const int* strides) {
    prepare(from);
    const auto scale = [&](std::uint8_t* const* to, const int* toStrides) {
        return m_scaler &&
               sws_scale(m_scaler.get(), from.data, from.linesize, 0, from.height, to, toStrides) >= 0;
    };
    if (from.width % writtenAtOnce == 0)
        return scale(planes, strides);

    const int width = (from.width / writtenAtOnce + 1) * writtenAtOnce;
    if (!m_padded || m_padded->width != width || m_padded->height != from.height) {
        m_padded.reset(checkAllocated(av_frame_alloc()));
        m_padded->format = m_to;
        m_padded->width = width;
        m_padded->height = from.height;
        if (av_frame_get_buffer(m_padded.get(), 0) < 0)
            throw std::bad_alloc();
    }
    if (!scale(m_padded->data, m_padded->linesize))
        return false;
    copyPlanes(*m_padded, from.width, planes, strides);
    return true;
}

} // namespace Common
