/*
 * Rearranges Bayer frames into one area for each color and back. Both directions take two rows at
 * a time and handle each 2 x 2 block as two 16-bit words, and `forEachRowPair` gives them the same
 * offsets. The width must be even, because the loops skip a last single column.
 */
#include "software/compression_filters/waveletcodec/codec/bayer_split.h"

#include "common/video_processor/row_bands.h"

#include <cstring>

namespace Wavelet {

namespace {

using Byte = std::uint8_t;
using Pair = std::uint16_t; // two samples; the left one is the lower byte

Pair load(const Byte* samples) {
    Pair pair;
    std::memcpy(&pair, samples, sizeof pair);
    return pair;
}

void store(unsigned pair, Byte* samples) {
    const auto word = static_cast<Pair>(pair);
    std::memcpy(samples, &word, sizeof word);
}

// The green sample of the upper row comes first, and `left` gets the other color of that row. If
// the upper samples are 10, 20 and the lower ones 30, 40, the greens are 10, 40 with `greenFirst`,
// and 20, 30 without it. The buffers must not overlap.
template <bool greenFirst>
void splitRows(const Byte* __restrict upper, const Byte* __restrict lower, std::size_t width,
               Byte* __restrict greens, Byte* __restrict left, Byte* __restrict right) {
    for (std::size_t i = 0; i < width / 2; ++i) {
        const unsigned above = load(upper + 2 * i), below = load(lower + 2 * i);
        store(greenFirst ? (above & 0xFF) | (below & 0xFF00) : above >> 8 | below << 8, greens + 2 * i);
        left[i] = static_cast<Byte>(greenFirst ? above >> 8 : above);
        right[i] = static_cast<Byte>(greenFirst ? below : below >> 8);
    }
}

template <bool greenFirst>
void joinRows(const Byte* __restrict greens, const Byte* __restrict left, const Byte* __restrict right,
              std::size_t width, Byte* __restrict upper, Byte* __restrict lower) {
    for (std::size_t i = 0; i < width / 2; ++i) {
        const unsigned both = load(greens + 2 * i);
        // `store` cuts off everything above 16 bits, so `both << 8` leaves just the first green
        // sample, in the upper byte.
        store(greenFirst ? (both & 0xFF) | left[i] << 8 : left[i] | both << 8, upper + 2 * i);
        store(greenFirst ? right[i] | (both & 0xFF00) : both >> 8 | right[i] << 8, lower + 2 * i);
    }
}

/// Calls work(upper, greens, others) for each pair of rows in the frame. The arguments are offsets: of the
/// upper row, of the row with the green samples and of the row with the other samples.
template <typename Work>
void forEachRowPair(std::size_t width, std::size_t height, const Work& work) {
    Common::VideoProcessor::forEachRow(height / 2, 2 * width, [&](std::size_t pair) {
        // With 8 x 6 samples, pair 1 has the offsets 16, 8 and 32. Each pair writes only its own
        // rows, so their order doesn't matter.
        work(2 * pair * width, pair * width, (height / 2 + pair) * width);
    });
}

void copyOddRow(const Byte* from, std::size_t width, std::size_t height, Byte* to) {
    // With five rows of 8 samples, this is 32, and the last 8 bytes are copied. An even height
    // leaves nothing to copy.
    const std::size_t paired = height / 2 * 2 * width;
    std::memcpy(to + paired, from + paired, height * width - paired);
}

} // namespace

void splitBayer(const Byte* frame, std::size_t width, std::size_t height, BayerLayout layout, Byte* split) {
    const auto rows = layout == BayerLayout::GreenSecond ? splitRows<false> : splitRows<true>;
    forEachRowPair(width, height, [=](std::size_t upper, std::size_t greens, std::size_t others) {
        rows(frame + upper, frame + upper + width, width, split + greens, split + others,
             split + others + width / 2);
    });
    copyOddRow(frame, width, height, split);
}

void joinBayer(const Byte* split, std::size_t width, std::size_t height, BayerLayout layout, Byte* frame) {
    const auto rows = layout == BayerLayout::GreenSecond ? joinRows<false> : joinRows<true>;
    forEachRowPair(width, height, [=](std::size_t upper, std::size_t greens, std::size_t others) {
        rows(split + greens, split + others, split + others + width / 2, width, frame + upper,
             frame + upper + width);
    });
    copyOddRow(split, width, height, frame);
}

} // namespace Wavelet
