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

/// How the pixels of a frame are stored, if filters can read them. See `plainPixels`.
struct PlainPixels {
    /// The kinds of pixels. Filters add up the values of those that they can read.
    enum Kind : unsigned {
        Monochrome = 1, ///< 8 to 16 bits, like `Bayer` and `Yuv422`
        Bayer = 2,
        Rgb24 = 4, ///< or BGR24; the same applies to the following kinds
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
    std::uint32_t samples; ///< per pixel; 4:2:2 has luma and one of the two chromas
    std::uint32_t sampleBytes;
    std::uint32_t depth; ///< significant bits of a sample

    std::uint32_t bytes() const { return samples * sampleBytes; }
};

/// The formats with a fixed depth.
inline constexpr PlainPixels colorPixels[] = {
    {PlainPixels::Rgb24, VideoFormat::Rgb24, 3, 1, 8},  {PlainPixels::Rgb24, VideoFormat::Bgr24, 3, 1, 8},
    {PlainPixels::Rgb32, VideoFormat::Rgb32, 4, 1, 8},  {PlainPixels::Rgb32, VideoFormat::Bgr32, 4, 1, 8},
    {PlainPixels::Argb, VideoFormat::Argb, 4, 1, 8},    {PlainPixels::Argb, VideoFormat::Abgr, 4, 1, 8},
    {PlainPixels::Rgb48, VideoFormat::Rgb48, 3, 2, 16}, {PlainPixels::Rgb48, VideoFormat::Bgr48, 3, 2, 16},
    {PlainPixels::Rgb30, VideoFormat::Rgb30, 1, 4, 32}, {PlainPixels::Rgb30, VideoFormat::Bgr30, 1, 4, 32},
};

/// Returns nothing if the format doesn't exist with this depth. Also returns nothing for 4:2:0, because its
/// samples are stored in planes.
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
/// or if the rows are too short for them. The filter then returns false, and the host shows an error.
inline std::optional<PlainPixels> plainPixels(const DataTypeHandle& type, unsigned kinds) {
    if (!type || type->getType() != DataType::Type::Video || getPackType(type) != PackType::None)
        return std::nullopt;
    const auto pixels = pixelsOfFormat(getVideoFormat(type), getBitDepth(type));
    const std::uint32_t width = getWidth(type);
    const bool isReadable = pixels && (pixels->kind & kinds) != 0 && width != 0 && getHeight(type) != 0 &&
                            std::uint64_t(width) * pixels->bytes() <= getStride(type);
    return isReadable ? pixels : std::nullopt;
}

/// Returns the samples of a pixel with this color, in memory order. Omits the fourth sample that some formats
/// have. For formats without three colors, returns the mean.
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

/// Returns a black row with this number of bytes. The bytes after its pixels are 0.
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
