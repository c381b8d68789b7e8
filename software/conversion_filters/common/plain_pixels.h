#pragma once

#include "common/data/color.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/yuv_422.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <vector>

namespace Common::ConversionFilter {

using VideoProcessor::isChromaFirst;

/// How the pixels lie of a frame that filters can read. See `plainPixels`.
struct PlainPixels {
    /// Added up, the kinds that a filter takes.
    enum Kind : unsigned {
        Monochrome = 1, ///< of 8 to 16 bits, as all below that aren't colours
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

/// The formats whose depth is fixed.
inline constexpr PlainPixels colorPixels[] = {
    {PlainPixels::Rgb24, VideoFormat::Rgb24, 3, 1, 8},  {PlainPixels::Rgb24, VideoFormat::Bgr24, 3, 1, 8},
    {PlainPixels::Rgb32, VideoFormat::Rgb32, 4, 1, 8},  {PlainPixels::Rgb32, VideoFormat::Bgr32, 4, 1, 8},
    {PlainPixels::Argb, VideoFormat::Argb, 4, 1, 8},    {PlainPixels::Argb, VideoFormat::Abgr, 4, 1, 8},
    {PlainPixels::Rgb48, VideoFormat::Rgb48, 3, 2, 16}, {PlainPixels::Rgb48, VideoFormat::Bgr48, 3, 2, 16},
    {PlainPixels::Rgb30, VideoFormat::Rgb30, 1, 4, 32}, {PlainPixels::Rgb30, VideoFormat::Bgr30, 1, 4, 32},
};

/// Nothing for a depth that the format doesn't have, and for 4:2:0, whose samples lie in planes.
inline std::optional<PlainPixels> pixelsOfFormat(VideoFormat format, std::uint32_t depth) {
    for (const PlainPixels& pixels : colorPixels)
        if (pixels.format == format)
            return depth == 8 * pixels.bytes() ? std::optional(pixels) : std::nullopt;
    const std::uint32_t bytes = bytesPerSample(depth);
    if (format == VideoFormat::Monochrome && bytes == 4)
        return PlainPixels{PlainPixels::Deep, format, 1, bytes, depth};
    if (depth < 8 || depth > 16)
        return std::nullopt;
    if (format == VideoFormat::Monochrome)
        return PlainPixels{PlainPixels::Monochrome, format, 1, bytes, depth};
    if (isBayerFormat(format))
        return PlainPixels{PlainPixels::Bayer, format, 1, bytes, depth};
    if (isYuv422Format(format))
        return PlainPixels{PlainPixels::Yuv422, format, 2, bytes, depth};
    return std::nullopt;
}

/// Returns how the pixels of a frame are stored if a filter can read them. Filters for plain pixels all use
/// this check. Returns nothing if the pixels are packed or of another kind than `kinds`, if there are none,
/// or if the rows are too short for them. The filter then returns false, and the host tells the user.
inline std::optional<PlainPixels> plainPixels(const DataTypeHandle& type, unsigned kinds) {
    if (!type || type->getType() != DataType::Type::Video || getPackType(type) != PackType::None)
        return std::nullopt;
    const auto pixels = pixelsOfFormat(getVideoFormat(type), getBitDepth(type));
    const std::uint32_t width = getWidth(type);
    const bool isReadable = pixels && (pixels->kind & kinds) != 0 && width != 0 && getHeight(type) != 0 &&
                            std::uint64_t(width) * pixels->bytes() <= getStride(type);
    return isReadable ? pixels : std::nullopt;
}

/// The samples of a pixel of this colour, in memory order, without the fourth of some. Pixels
/// without three colours get its mean.
inline std::array<std::uint16_t, 3> colorSamples(const PlainPixels& pixels, Color color) {
    const unsigned mean = (color.red + color.green + color.blue) / 3;
    const auto sample = [&](unsigned value) {
        if (pixels.kind == PlainPixels::Rgb48)
            return static_cast<std::uint16_t>(value * 257);
        if (pixels.kind == PlainPixels::Rgb30)
            return static_cast<std::uint16_t>(value << 2 | value >> 6);
        return static_cast<std::uint16_t>(value << (pixels.depth - 8));
    };
    switch (pixels.format) {
    case VideoFormat::Rgb24:
    case VideoFormat::Rgb32:
    case VideoFormat::Rgb48:
    case VideoFormat::Rgb30:
    case VideoFormat::Argb:
        return {sample(color.red), sample(color.green), sample(color.blue)};
    case VideoFormat::Bgr24:
    case VideoFormat::Bgr32:
    case VideoFormat::Bgr48:
    case VideoFormat::Bgr30:
    case VideoFormat::Abgr:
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
    const std::uint16_t gray = static_cast<std::uint16_t>(1U << (pixels.depth - 1));
    for (std::size_t i = isChromaFirst(pixels.format) ? 0 : 1; i < 2 * width; i += 2)
        std::memcpy(&row[i * pixels.sampleBytes], &gray, pixels.sampleBytes);
    return row;
}

} // namespace Common::ConversionFilter
