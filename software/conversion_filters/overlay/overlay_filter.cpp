/*
 * Draws a line of text into a copy of the picture or onto a black band that is added above or
 * below it. `outputType` adds the height of the band, and `convert` recognizes from the height
 * whether there is one. The text comes from the derived class and is turned into a mask of
 * coverage values, which `column` and `row` place in the frame. Each `Ink` then blends one sample
 * of the text's color into the pixels. The filter remembers the measured width of the text from
 * frame to frame, so `convert` changes its state.
 */
#include "software/conversion_filters/overlay/overlay_filter.h"

#include "common/video_processor/bayer_order.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"

#include <algorithm>
#include <cstring>

namespace Common::ConversionFilter {

namespace {

/// Returns the height in pixels of the characters, and of the black band that they are shown on, for a screen
/// with 96 dots per inch.
int textHeight(int points) {
    // Adding 36, half of the divisor, rounds to the nearest pixel: 14 points give 1380 / 72 = 19,
    // and exactly they would be 18.67.
    return (points * 96 + 36) / 72;
}

/// Some bits of a pixel, and the value that they get from the text.
struct Ink {
    // The offset is counted in bytes from the start of the pixel. The mask isn't shifted yet: it
    // applies after the word was shifted to the right.
    std::size_t offset;
    std::size_t bytes;
    unsigned shift;
    std::uint32_t mask;
    std::uint32_t value;

    /// If `cover` is 255, the pixel gets exactly the text's value.
    void mixInto(std::uint8_t* pixel, std::uint32_t cover) const {
        if (bytes == 1)
            mix<std::uint8_t>(pixel, cover);
        else if (bytes == 2)
            mix<std::uint16_t>(pixel, cover);
        else
            mix<std::uint32_t>(pixel, cover);
    }

    // Changes only the masked bits and writes the others back as they were. The word is copied
    // with `memcpy`, because its address may not be aligned for `Word`.
    template <typename Word>
    void mix(std::uint8_t* pixel, std::uint32_t cover) const {
        Word word;
        std::memcpy(&word, pixel + offset, sizeof word);
        const std::uint32_t old = word >> shift & mask;
        // Adding 127 rounds to the nearest value. With old = 100, value = 255 and cover = 128,
        // this is (12700 + 32640 + 127) / 255 = 178. With 16-bit samples, the sum stays below
        // 2^24, so it fits in 32 bits.
        const std::uint32_t mixed = (old * (255 - cover) + value * cover + 127) / 255;
        word = static_cast<Word>((word & ~(mask << shift)) | mixed << shift);
        std::memcpy(pixel + offset, &word, sizeof word);
    }
};

std::vector<Ink> inksOf(const PlainPixels& pixels, Color color) {
    std::vector<Ink> inks;
    const auto samples = colorSamples(pixels, color);
    if (pixels.kind == PlainPixels::Rgb30) {
        // The samples share one 32-bit word, 10 bits each: sample 1 is in bits 10 to 19. The two
        // highest bits keep their value.
        for (unsigned i = 0; i < samples.size(); ++i)
            inks.push_back({0, 4, 10 * i, 0x3FF, samples[i]});
        return inks;
    }
    // Monochrome pixels have only one sample. In 4:2:2, only one of the two samples is luma.
    const std::size_t drawn = std::min<std::size_t>(samples.size(), pixels.samples == 2 ? 1 : pixels.samples);
    // The skipped sample is alpha or chroma and keeps its value. With samples of one byte, the
    // first ink of an ARGB pixel is at byte 1.
    const bool skipsFirst = pixels.kind == PlainPixels::Argb ||
                            (pixels.kind == PlainPixels::Yuv422 && isChromaFirst(pixels.format));
    // The mask covers the whole sample, 0xFF for one byte and 0xFFFF for two. Samples must have
    // fewer than 4 bytes, because a shift by 32 bits is undefined.
    for (std::size_t i = 0; i < drawn; ++i)
        inks.push_back({(i + skipsFirst) * pixels.sampleBytes, pixels.sampleBytes, 0,
                        (1U << 8 * pixels.sampleBytes) - 1, samples[i]});
    return inks;
}

} // namespace

OverlayFilter::OverlayFilter(OverlaySettings settings, boost::shared_ptr<GenericConversionFilter> host)
    : PixelFilter(PlainPixels::Any & ~PlainPixels::Deep, std::move(host)), m_settings(std::move(settings)) {}

DataTypeHandle OverlayFilter::outputType(const DataTypeHandle& in, const PlainPixels& pixels) {
    const DataTypeHandle type = in->clone();
    const auto bandRows = unsigned(textHeight(m_settings.size));
    // With 14 points, the band has 19 rows, so a picture of 480 rows becomes a frame of 499 rows.
    if (isAt("Above") || isAt("Below"))
        setHeight(*type, getHeight(in) + bandRows);
    // An odd number of rows shifts the mosaic.
    if (isAt("Above") && pixels.kind == PlainPixels::Bayer)
        setVideoFormat(*type, VideoProcessor::bayerFormat(
                                  VideoProcessor::redSample(pixels.format).afterCropping(0, bandRows)));
    return type;
}

FrameHandle OverlayFilter::convert(const FrameHandle& in, const DataTypeHandle& type,
                                   const PlainPixels& pixels) {
    const int width = int(getWidth(type)), height = int(getHeight(type));
    const FrameHandle result =
        height == int(getHeight(in->getDataType())) ? in->clone(allocator()) : withBand(in, type, pixels);

    const std::string text = overlayText(*in);
    const TextMask mask = drawText(text, m_settings.font, textHeight(m_settings.size));
    // `column` has to see the text of each frame, because it also updates the measured width. Its
    // result isn't negative, but `top` can be.
    const int left = column(width, mask, text), top = row(height, mask);
    const std::vector<Ink> inks = inksOf(pixels, m_settings.color);
    const VideoProcessor::PixelRows rows = VideoProcessor::pixelRows(result, pixels.bytes());
    // Skips the rows of the mask that are outside the frame. If `top` is -3, drawing starts with
    // row 3 of the mask in row 0 of the frame.
    for (int y = std::max(0, -top); y < std::min(mask.height, height - top); ++y) {
        std::uint8_t* pixel = rows.row(std::size_t(top + y)) + std::size_t(left) * pixels.bytes();
        const std::uint8_t* cover = mask.cover.data() + std::size_t(y) * std::size_t(mask.width);
        for (int x = 0; x < std::min(mask.width, width - left); ++x, pixel += pixels.bytes())
            if (cover[x])
                for (const Ink& ink : inks)
                    ink.mixInto(pixel, cover[x]);
    }
    return result;
}

FrameHandle OverlayFilter::withBand(const FrameHandle& in, const DataTypeHandle& type,
                                    const PlainPixels& pixels) const {
    const FrameHandle result = newFrame(in, type);
    const std::size_t rowBytes = std::size_t(getWidth(type)) * pixels.bytes();
    // Black isn't zero in all samples of each format: in 8-bit YUV, neutral chroma is 128.
    const std::vector<std::uint8_t> black = blackRow(pixels, getWidth(type), rowBytes);
    const std::size_t height = getHeight(in->getDataType()), bandRows = getHeight(type) - height;
    // With a picture of 480 rows and a band of 19, "Above" puts the band in the rows 0 to 18 and
    // the picture from row 19 on. Otherwise the band has the rows 480 to 498. Together they fill
    // the new frame completely.
    const std::size_t band = isAt("Above") ? 0 : height, picture = isAt("Above") ? bandRows : 0;
    const VideoProcessor::PixelRows to = VideoProcessor::pixelRows(result, pixels.bytes()),
                                    from = VideoProcessor::pixelRows(in, pixels.bytes());
    for (std::size_t y = 0; y < bandRows; ++y)
        std::memcpy(to.row(band + y), black.data(), rowBytes);
    VideoProcessor::forEachRow(
        height, rowBytes, [&](std::size_t y) { std::memcpy(to.row(picture + y), from.row(y), rowBytes); });
    return result;
}

int OverlayFilter::column(int frameWidth, const TextMask& mask, const std::string& text) {
    // In UTF-8, the further bytes of a character have the form 10xxxxxx. A letter stored as 0xC3
    // 0xA9 thus counts once.
    const auto isFirstByte = [](char byte) { return (byte & 0xC0) != 0x80; };
    const long characters = std::ranges::count_if(text, isFirstByte);
    // The width is measured again only if the number of characters changes. When "12:59" becomes
    // "13:00", the old width is used and the text doesn't move.
    if (std::exchange(m_measuredCharacters, characters) != characters)
        m_measuredWidth = mask.width;
    if (m_settings.horizontal == "Left")
        return std::max(0, m_settings.horizontalOffset);
    // With 640 columns and a width of 100, centered text starts at column 270, and right-aligned
    // text with an offset of 10 at column 530. If the text is wider than the frame, it starts at 0
    // and `convert` cuts off its end.
    const int free = frameWidth - m_measuredWidth;
    return std::max(0, m_settings.horizontal == "Center" ? free / 2 : free - m_settings.horizontalOffset);
}

int OverlayFilter::row(int frameHeight, const TextMask& mask) const {
    if (isAt("Top"))
        return m_settings.verticalOffset;
    if (isAt("Above"))
        return 0;
    // On a band below, the mask ends with the last row of the frame. If it is higher than the
    // band, its first rows cover the end of the picture.
    return frameHeight - mask.height - (isAt("Bottom") ? m_settings.verticalOffset : 0);
}

} // namespace Common::ConversionFilter
