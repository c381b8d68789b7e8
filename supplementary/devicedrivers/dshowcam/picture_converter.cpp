#include "supplementary/devicedrivers/dshowcam/picture_converter.h"

#include <algorithm>

namespace DirectShow {

namespace {

/// Copies the first `count` pixels or bytes of each row, converting each with `write`.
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

bool PictureConverter::convert(const AVFrame& picture, bool flips, std::uint8_t* frame,
                               std::size_t bytesPerLine) {
    std::uint8_t* const top = flips ? frame + bytesPerLine * (m_format.height - 1) : frame;
    const auto stride = static_cast<std::ptrdiff_t>(bytesPerLine) * (flips ? -1 : 1);
    const PixelType& type = *m_format.type;
    const bool keepsRange = picture.color_range != AVCOL_RANGE_JPEG || picture.format == AV_PIX_FMT_GRAY8;

    if (type.isDeepGray()) {
        const auto mask = static_cast<std::uint16_t>((1u << type.bitDepth) - 1);
        copyRows<std::uint16_t>(picture, top, stride, m_format.width,
                                [mask](std::uint16_t sample) -> std::uint16_t { return sample & mask; });
    } else if (picture.format == type.pixels && keepsRange) {
        copyRows<std::uint8_t>(picture, top, stride, m_format.rowSize(),
                               [](std::uint8_t byte) { return byte; });
    } else if (picture.format == AV_PIX_FMT_YUYV422 && type.pixels == AV_PIX_FMT_UYVY422 && keepsRange) {
        copyRows<std::uint16_t>(picture, top, stride, m_format.width,
                                [](std::uint16_t pair) -> std::uint16_t { return pair << 8 | pair >> 8; });
    } else {
        std::uint8_t* const planes[4]{top};
        const int strides[4]{static_cast<int>(stride)};
        return m_converter.convert(picture, planes, strides);
    }
    return true;
}

bool isMostlyZero(const std::uint8_t* frame, const FrameFormat& format) {
    constexpr std::uint32_t maxSide = 100;
    const std::uint32_t width = std::min(format.width, maxSide), height = std::min(format.height, maxSide);
    const std::size_t left = (format.width - width) / 2, top = (format.height - height) / 2;
    const std::uint32_t bytesPerPixel = format.type->bytesPerPixel;
    // The fourth byte of a pixel contains no color.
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
