#include "software/compression_filters/waveletcodec/codec/bayer_split.h"

#include "common/video_processor/row_bands.h"

#include <cstring>

namespace Wavelet {

namespace {

/// Calls move(place in the frame, place in the split one) for every sample but an odd last row's.
template <typename Move>
void forEachSample(std::size_t width, std::size_t height, BayerLayout layout, const Move& move) {
    const std::size_t green = layout == BayerLayout::GreenSecond ? 1 : 0, other = 1 - green;
    Common::VideoProcessor::forEachRow(height / 2, 2 * width, [=](std::size_t pair) {
        const std::size_t upper = 2 * pair * width, lower = upper + width;
        const std::size_t greens = pair * width, others = (height / 2 + pair) * width;
        for (std::size_t x = 0; x < width; x += 2) {
            move(upper + x + green, greens + x);
            move(lower + x + other, greens + x + 1);
            move(upper + x + other, others + x / 2);
            move(lower + x + green, others + (width + x) / 2);
        }
    });
}

void copyOddRow(const std::uint8_t* from, std::size_t width, std::size_t height, std::uint8_t* to) {
    const std::size_t paired = height / 2 * 2 * width;
    std::memcpy(to + paired, from + paired, height * width - paired);
}

} // namespace

void splitBayer(const std::uint8_t* frame, std::size_t width, std::size_t height, BayerLayout layout,
                std::uint8_t* split) {
    forEachSample(width, height, layout,
                  [=](std::size_t whole, std::size_t sorted) { split[sorted] = frame[whole]; });
    copyOddRow(frame, width, height, split);
}

void joinBayer(const std::uint8_t* split, std::size_t width, std::size_t height, BayerLayout layout,
               std::uint8_t* frame) {
    forEachSample(width, height, layout,
                  [=](std::size_t whole, std::size_t sorted) { frame[whole] = split[sorted]; });
    copyOddRow(split, width, height, frame);
}

} // namespace Wavelet
