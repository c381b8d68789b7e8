#pragma once

#include "common/data/color.h"
#include "common/data/video_data_type.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <vector>

namespace Common::ConversionFilter {

/// How the pixels lie of a frame that filters can read. See `plainPixels`.
struct PlainPixels {
    /// Added up, the kinds that a filter takes.
    enum Kind : unsigned {
        Monochrome = 1,
        Bayer = 2,
        Rgb24 = 4, ///< and BGR24, here and below
        Rgb32 = 8,
        Rgb48 = 16,
        Argb = 32,
        Rgb30 = 64, ///< three samples of 10 bits in one word
        Yuv422 = 128,
        Deep = 256, ///< monochrome samples of four bytes
        Any = 511
    };

    Kind kind;
    VideoFormat format;
    std::uint32_t samples; ///< of one pixel; 4:2:2 has the luma and every other chroma
    std::uint32_t sampleBytes;
    std::uint32_t depth; ///< significant bits of a sample

    std::uint32_t bytes() const { return samples * sampleBytes; }
};

/// The one check of what a filter takes: nothing when the type is of another kind than these,
/// packed, in planes (4:2:0), empty, of a depth that its format doesn't have, or when its
/// rows are shorter than their pixels. Then the filter returns false, and the host tells the user.
inline std::optional<PlainPixels> plainPixels(const DataTypeHandle& type, unsigned kinds) {
    if (!type || type->getType() != DataType::Type::Video || getPackType(type) != PackType::None)
        return std::nullopt;
    const VideoFormat format = getVideoFormat(type);
    const std::uint32_t depth = getBitDepth(type);

    PlainPixels pixels{};
    switch (format) {
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
        pixels = {PlainPixels::Rgb24, format, 3, 1, 8};
        break;
    case VideoFormat::Rgb32:
    case VideoFormat::Bgr32:
        pixels = {PlainPixels::Rgb32, format, 4, 1, 8};
        break;
    case VideoFormat::Argb:
    case VideoFormat::Abgr:
        pixels = {PlainPixels::Argb, format, 4, 1, 8};
        break;
    case VideoFormat::Rgb48:
    case VideoFormat::Bgr48:
        pixels = {PlainPixels::Rgb48, format, 3, 2, 16};
        break;
    case VideoFormat::Rgb30:
    case VideoFormat::Bgr30:
        pixels = {PlainPixels::Rgb30, format, 1, 4, 32};
        break;
    default:
        pixels = {PlainPixels::Monochrome, format, 1, bytesPerSample(depth), depth};
        if (format == VideoFormat::Monochrome && depth > 24 && depth <= 32)
            pixels.kind = PlainPixels::Deep;
        else if (depth < 8 || depth > 16)
            return std::nullopt;
        else if (isBayerFormat(format))
            pixels.kind = PlainPixels::Bayer;
        else if (isYuv422Format(format))
            pixels.kind = PlainPixels::Yuv422, pixels.samples = 2;
        else if (format != VideoFormat::Monochrome)
            return std::nullopt;
    }
    const bool isRgb = isRgbFamily(format);
    if ((pixels.kind & kinds) == 0 || (isRgb && depth != 8 * pixels.bytes()) || getWidth(type) == 0 ||
        getHeight(type) == 0 || std::uint64_t(getWidth(type)) * pixels.bytes() > getStride(type))
        return std::nullopt;
    return pixels;
}

/// The samples of a pixel of this colour, in memory order. Monochrome and Bayer pixels get its
/// mean; a fourth byte isn't set.
inline std::array<std::uint16_t, 3> colorSamples(const PlainPixels& pixels, Color color) {
    const unsigned mean = (color.red + color.green + color.blue) / 3;
    const auto sample = [&](unsigned value) {
        return static_cast<std::uint16_t>(pixels.kind == PlainPixels::Rgb48 ? value * 257
                                                                            : value << (pixels.depth - 8));
    };
    switch (pixels.format) {
    case VideoFormat::Rgb24:
    case VideoFormat::Rgb32:
    case VideoFormat::Rgb48:
        return {sample(color.red), sample(color.green), sample(color.blue)};
    case VideoFormat::Bgr24:
    case VideoFormat::Bgr32:
    case VideoFormat::Bgr48:
        return {sample(color.blue), sample(color.green), sample(color.red)};
    default:
        return {sample(mean), sample(mean), sample(mean)};
    }
}

/// A black row of so many bytes; what lies behind its pixels is 0.
inline std::vector<std::uint8_t> blackRow(const PlainPixels& pixels, std::size_t width, std::size_t bytes) {
    std::vector<std::uint8_t> row(bytes);
    if (pixels.kind != PlainPixels::Yuv422)
        return row;
    // Without luma, but with chroma in the middle of its range.
    const bool chromaFirst = pixels.format == VideoFormat::CbYCr422Bt601 ||
                             pixels.format == VideoFormat::CbYCr422Bt709 ||
                             pixels.format == VideoFormat::Uyv422;
    const std::uint16_t gray = static_cast<std::uint16_t>(1U << (pixels.depth - 1));
    for (std::size_t i = chromaFirst ? 0 : 1; i < 2 * width; i += 2)
        std::memcpy(&row[i * pixels.sampleBytes], &gray, pixels.sampleBytes);
    return row;
}

} // namespace Common::ConversionFilter
