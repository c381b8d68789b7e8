/*
 * Exchanges the rows and columns of pictures and reverses single rows. Pixels of 1, 2 and 4 bytes
 * are transposed in squares of 16-byte vectors, and the strips that remain at the right and at the
 * bottom are copied pixel by pixel, as are all 3-byte pixels. Coordinates refer to the result, so
 * x selects a row of the input and y a pixel in it. Highway compiles the upper part once per
 * target, and the functions under `HWY_ONCE` call the version for the processor.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/rotate_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/rotate_rows.h"
#include "common/video_processor/vector_row-inl.h"

#include <algorithm>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

// As a template parameter, `pixelBytes` gives `memcpy` a constant size, which compilers can turn
// into simple loads and stores.
template <std::size_t pixelBytes>
void transposeSingly(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height) {
    for (std::size_t y = 0; y < height; ++y)
        for (std::size_t x = 0; x < width; ++x)
            std::memcpy(out.first + y * out.stride + x * pixelBytes,
                        in.first + x * in.stride + y * pixelBytes, pixelBytes);
}

/// Transposes a square block. Its side is the number of pixels that fit in a vector.
template <typename Pixel>
HWY_INLINE void transposeSquare(PixelBlock in, PixelBlock out) {
    // The size of the vectors is fixed, because it determines the number of rows: 16, 8 or 4 for
    // pixels of 1, 2 or 4 bytes.
    const hn::Full128<Pixel> tag;
    const hn::Full128<std::uint8_t> bytes;
    constexpr std::size_t side = 16 / sizeof(Pixel);
    hn::Vec<hn::Full128<Pixel>> rows[side], mixed[side];
    for (std::size_t i = 0; i < side; ++i)
        rows[i] = hn::BitCast(tag, hn::LoadU(bytes, in.first + i * in.stride));
    // Each round doubles the number of neighboring pixels that come from the same column.
    for (std::size_t round = 1; round < side; round *= 2) {
        // Each row is paired with the one half a square below. With the rows a, b, c and d, the
        // first round makes row 0 a0 c0 a1 c1 and row 2 b0 d0 b1 d1. The second one combines them
        // to a0 b0 c0 d0.
        for (std::size_t i = 0; i < side / 2; ++i) {
            mixed[2 * i] = hn::InterleaveLower(tag, rows[i], rows[i + side / 2]);
            mixed[2 * i + 1] = hn::InterleaveUpper(tag, rows[i], rows[i + side / 2]);
        }
        // The results are collected in `mixed` first, because later steps of a round still need
        // the old rows.
        std::copy(mixed, mixed + side, rows);
    }
    for (std::size_t i = 0; i < side; ++i)
        hn::StoreU(hn::BitCast(bytes, rows[i]), bytes, out.first + i * out.stride);
}

template <typename Pixel>
void transposeInSquares(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height) {
    constexpr std::size_t side = 16 / sizeof(Pixel), bytes = sizeof(Pixel);
    // For a result of 35 x 20 pixels with 1 byte, the squares cover 32 x 16. Strips of 3 x 16 and
    // 35 x 4 pixels remain.
    const std::size_t wholeWidth = width / side * side, wholeHeight = height / side * side;
    const auto from = [&](std::size_t x, std::size_t y) {
        return PixelBlock{in.first + x * in.stride + y * bytes, in.stride};
    };
    const auto to = [&](std::size_t x, std::size_t y) {
        return PixelBlock{out.first + y * out.stride + x * bytes, out.stride};
    };
    for (std::size_t y = 0; y < wholeHeight; y += side)
        for (std::size_t x = 0; x < wholeWidth; x += side)
            transposeSquare<Pixel>(from(x, y), to(x, y));
    transposeSingly<bytes>(from(wholeWidth, 0), to(wholeWidth, 0), width - wholeWidth, wholeHeight);
    // This strip has the full width, so it includes the corner below the previous one.
    transposeSingly<bytes>(from(0, wholeHeight), to(0, wholeHeight), width, height - wholeHeight);
}

void transposePixels(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height,
                     std::size_t pixelBytes) {
    if (pixelBytes == 1)
        return transposeInSquares<std::uint8_t>(in, out, width, height);
    if (pixelBytes == 2)
        return transposeInSquares<std::uint16_t>(in, out, width, height);
    if (pixelBytes == 4)
        return transposeInSquares<std::uint32_t>(in, out, width, height);
    // Work in blocks, so that their rows and columns both stay in the cache.
    constexpr std::size_t side = 32;
    // Pixels of 3 bytes don't fill a vector evenly. Each strip reads from at most 32 input rows
    // and writes up to 96 bytes per result row.
    for (std::size_t x = 0; x < width; x += side)
        transposeSingly<3>({in.first + x * in.stride, in.stride}, {out.first + 3 * x, out.stride},
                           std::min(side, width - x), height);
}

// `in` and `out` must not be the same row, or the second half would be read after it was
// overwritten.
template <std::size_t pixelBytes>
void reversePixels(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels) {
    for (std::size_t i = 0; i < pixels; ++i)
        std::memcpy(out + pixelBytes * i, in + pixelBytes * (pixels - 1 - i), pixelBytes);
}

void reverseRow(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes) {
    constexpr decltype(&reversePixels<1>) reverse[] = {reversePixels<1>, reversePixels<2>, reversePixels<3>,
                                                       reversePixels<4>};
    // There is no check here, so `pixelBytes` must be from 1 to 4.
    reverse[pixelBytes - 1](in, out, pixels);
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

HWY_EXPORT(transposePixels);
HWY_EXPORT(reverseRow);

void transposePixels(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height,
                     std::size_t pixelBytes) {
    HWY_DYNAMIC_DISPATCH(transposePixels)(in, out, width, height, pixelBytes);
}

void reverseRow(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes) {
    HWY_DYNAMIC_DISPATCH(reverseRow)(in, out, pixels, pixelBytes);
}

} // namespace Common::VideoProcessor
#endif
