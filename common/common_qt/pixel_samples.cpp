/*
 * Finds the samples of a pixel in memory and writes them as text. `pixelSamples` turns a data type
 * into a layout once, and the methods then work from that layout without looking at the format
 * again.
 */
#include "common/common_qt/pixel_samples.h"

#include "common/common_qt/frame_to_image.h"
#include "common/data/video_data_type.h"

#include <algorithm>
#include <cstring>

namespace CommonQt {

using Common::VideoFormat;

// Zero has one digit. 255 has three in base 10 and two in base 16.
unsigned digitCount(std::uint64_t value, unsigned base) {
    unsigned count = 1;
    while (value /= base)
        ++count;
    return count;
}

unsigned PixelSamples::pixelBytes() const {
    return isOneWord ? 4 : count * Common::bytesPerSample(bits);
}

std::uint64_t PixelSamples::read(const std::uint8_t* pixel, unsigned sample) const {
    std::uint64_t value = 0;
    if (isOneWord) {
        std::memcpy(&value, pixel, 4);
        // The third sample of `Rgb30` has position 2, so it is shifted down by 20 bits and masked
        // with 1023.
        return value >> order[sample] * bits & ((1u << bits) - 1);
    }
    const std::uint32_t bytes = Common::bytesPerSample(bits);
    std::memcpy(&value, pixel + order[sample] * bytes, bytes);
    return value;
}

unsigned PixelSamples::digits(unsigned base) const {
    // Shifts all ones down to the largest sample: 10 bits give 1023, so 4 decimal digits. `bits`
    // must be from 1 to 64, since a shift by 64 is undefined.
    return digitCount(~std::uint64_t(0) >> (64 - bits), base);
}

void PixelSamples::write(const std::uint8_t* pixel, unsigned base, unsigned digits, std::string& text) const {
    text.clear();
    for (unsigned sample = 0; sample < count; ++sample) {
        if (sample > 0)
            text += ',';
        const std::size_t start = text.size();
        std::uint64_t value = read(pixel, sample);
        // Produces the lowest digit first, so the sample is reversed afterwards: 7 with three
        // digits is "700" and then "007". Larger values get more digits instead of being cut.
        for (unsigned written = 0; written < digits || value != 0; ++written, value /= base)
            text += "0123456789ABCDEF"[value % base];
        std::reverse(text.begin() + std::ptrdiff_t(start), text.end());
    }
}

PixelSamples pixelSamples(const Common::DataType& type) {
    const VideoFormat format = getVideoFormat(type);
    const std::uint32_t depth = getBitDepth(type);
    const bool hasDepth = depth >= 1 && depth <= 64;
    if (hasDepth && (format == VideoFormat::Monochrome || isBayerFormat(format)))
        return {1, depth};
    // Each pixel has two samples here: its own brightness and one of the two color values that it
    // shares with its neighbor.
    if (hasDepth && isYuv422Format(format))
        return {2, depth};
    switch (format) {
    case VideoFormat::Rgb24:
        return {3, 8};
    case VideoFormat::Bgr24:
        return {3, 8, false, {2, 1, 0}};
    case VideoFormat::Rgb32:
        return {4, 8};
    case VideoFormat::Bgr32:
        return {4, 8, false, {2, 1, 0, 3}};
    case VideoFormat::Rgb48:
        return {3, 16};
    case VideoFormat::Bgr48:
        return {3, 16, false, {2, 1, 0}};
    case VideoFormat::Rgb30:
        return {3, 10, true};
    case VideoFormat::Bgr30:
        return {3, 10, true, {2, 1, 0}};
    default:
        raiseNotSupported(type);
    }
}

} // namespace CommonQt
