/*
 * Converts single rows of pixels between packed 4:2:2, 4:2:0, gray, RGB and BGR. Highway includes
 * the code between HWY_BEFORE_NAMESPACE and HWY_AFTER_NAMESPACE again for each instruction set it
 * compiles for, while the part under HWY_ONCE is compiled once and forwards calls to the variant
 * that suits the processor. The kernels use 16-bit fixed-point arithmetic in place of floating
 * point, so their scale factors and offsets depend on each other. The 4:2:2 kernels handle whole
 * pixel pairs, and the public functions around them add the last pixel of an odd width. The
 * conversion to 48-bit RGB has no kernel and calculates in double.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/color_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/color_rows.h"
#include "common/video_processor/vector_row-inl.h"

#include <algorithm>
#include <cmath>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

// The rounded value must fit into -32768..32767. With the factor x 2^13 used for the YUV matrices,
// this limits a coefficient to less than 4.
HWY_INLINE auto signedWords(double value) {
    return hn::Set(SignedWords(), static_cast<std::int16_t>(std::lround(value)));
}

// Needed for factors that exceed the signed range: 0.587 x 65536 gives 38470.
HWY_INLINE auto unsignedWords(double value) {
    return hn::Set(Words(), static_cast<std::uint16_t>(std::lround(value)));
}

// Narrows two vectors of signed words to one vector of bytes. DemoteTo saturates, so -5 becomes 0
// and 300 becomes 255; the color sums rely on this instead of clamping. `Combine` takes the upper
// half first.
template <typename V>
HWY_INLINE auto saturatedBytes(V low, V high) {
    const hn::Half<Bytes> half;
    return hn::Combine(Bytes(), hn::DemoteTo(half, high), hn::DemoteTo(half, low));
}

// The width must be even here, because both pixels of a pair take their chroma from the same four
// bytes.
void yuv422ToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvRowFormat& format) {
    const Bytes bytes;
    const Words words;
    const SignedWords signedTag;

    // For the 16-bit lane of each pixel, the positions of its samples, which become the upper bytes.
    alignas(16) std::uint8_t sampleIndices[3][16];
    // For i = 6 with luma first, `pair` is 4: luma comes from byte 6, Cb from byte 5 and Cr from
    // byte 7. The index 0x80 makes the lookup return 0 for the lower byte, so each word is sample
    // x 256.
    for (std::size_t i = 0; i < 16; i += 2) {
        const std::size_t pair = i / 4 * 4;
        const std::size_t luma = format.chromaFirst ? 1 : 0, chroma = 1 - luma;
        sampleIndices[0][i] = sampleIndices[1][i] = sampleIndices[2][i] = 0x80;
        sampleIndices[0][i + 1] = static_cast<std::uint8_t>(i + luma);
        sampleIndices[1][i + 1] = static_cast<std::uint8_t>(pair + chroma);
        sampleIndices[2][i + 1] = static_cast<std::uint8_t>(pair + chroma + 2);
    }
    // The lookup works within blocks of 16 bytes, so the same indices are repeated for each block
    // of a longer vector. Four-byte pairs never straddle two blocks.
    const auto lumaIndices = hn::LoadDup128(bytes, sampleIndices[0]);
    const auto cbIndices = hn::LoadDup128(bytes, sampleIndices[1]);
    const auto crIndices = hn::LoadDup128(bytes, sampleIndices[2]);

    // Sums have five fractional bits: the upper half of chroma x 2^8 times factor x 2^13.
    const YuvMatrix& matrix = format.matrix;
    const auto lumaScale = unsignedWords(matrix.lumaScale * 8192);
    const auto redCr = signedWords(matrix.redCr * 8192);
    const auto greenCr = signedWords(-matrix.greenCr * 8192);
    const auto greenCb = signedWords(-matrix.greenCb * 8192);
    const auto blueCb = signedWords(matrix.blueCb * 8192);
    // Flipping the top bit of chroma x 256 subtracts 128 x 256 and gives a signed word: 128
    // becomes 0, and 0 becomes -32768.
    const auto chromaZero = hn::Set(words, 0x8000);
    // Rounds, compensates for the bits lost in the products, and moves the lower end of the range to 0.
    const double start = format.expandRange ? 16 : 0;
    // 16 is half of the 32 that the final shift divides by. For bt601 the offset is 17 - 32 x
    // 18.624, rounded to -579. Luma 235 then gives 8752 - 579 = 8173, and 8173 / 32 is 255; luma
    // 16 gives 595 - 579 = 16, which becomes 0.
    const auto offset = signedWords(16 + 1 - 32 * (matrix.lumaOffset * matrix.lumaScale + start));
    // (v - 16) x 255 / 219 as (v - 16) + (v - 16) x 36 / 219.
    const auto expansion = signedWords(format.expandRange ? 32768.0 * 36 / 219 : 0);

    // Removes the five fractional bits, then stretches. With expansion, a sum for 235 arrives here
    // as 219 because 16 is already part of the offset, and 219 + 36 gives 255. Values outside the
    // byte range stay as they are until `saturatedBytes`.
    const auto finish = [&](auto sum) HWY_ATTR {
        const auto value = hn::ShiftRight<5>(sum);
        return hn::Add(value, hn::MulFixedPoint15(value, expansion));
    };
    using V = hn::Vec<SignedWords>;
    // Turns one vector of samples into words for half as many pixels, since each pixel takes two
    // bytes.
    const auto convert = [&](const std::uint8_t* pixels, V& red, V& green, V& blue) HWY_ATTR {
        const auto samples = hn::LoadU(bytes, pixels);
        const auto luma = hn::BitCast(words, hn::TableLookupBytesOr0(samples, lumaIndices));
        const auto cb = hn::BitCast(
            signedTag, hn::Xor(hn::BitCast(words, hn::TableLookupBytesOr0(samples, cbIndices)), chromaZero));
        const auto cr = hn::BitCast(
            signedTag, hn::Xor(hn::BitCast(words, hn::TableLookupBytesOr0(samples, crIndices)), chromaZero));
        // Luma is multiplied unsigned because luma x 256 can exceed 32767. The product has at most
        // 255 x 1.164 x 32, about 9500, so it can be treated as signed afterwards.
        const auto gray = hn::Add(hn::BitCast(signedTag, hn::MulHigh(luma, lumaScale)), offset);
        red = finish(hn::Add(gray, hn::MulHigh(cr, redCr)));
        green = finish(hn::Add(gray, hn::Add(hn::MulHigh(cr, greenCr), hn::MulHigh(cb, greenCb))));
        blue = finish(hn::Add(gray, hn::MulHigh(cb, blueCb)));
    };
    const bool blueFirst = format.blueFirst;
    // Each step reads two vectors and writes three, which is one pixel for every byte of a vector.
    forEachVector<2, 3>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        V red[2], green[2], blue[2];
        convert(pixels, red[0], green[0], blue[0]);
        convert(pixels + hn::Lanes(bytes), red[1], green[1], blue[1]);
        const auto r = saturatedBytes(red[0], red[1]);
        const auto g = saturatedBytes(green[0], green[1]);
        const auto b = saturatedBytes(blue[0], blue[1]);
        if (blueFirst)
            hn::StoreInterleaved3(b, g, r, bytes, result);
        else
            hn::StoreInterleaved3(r, g, b, bytes, result);
    });
}

/// Calculates the weighted sum of three channels for every byte. Weights are stored as weight x 2^16.
struct Weights {
    // The weights and the offset must add up to a sum below 65536, because the additions wrap
    // around. For gray, white gives 65278 + 129 = 65407, whose upper byte is 255.
    hn::Vec<Words> weight[3];
    hn::Vec<Words> offset;

    // `start` is the result for black, in units of the final bytes. The sums have eight fractional
    // bits, so 16 becomes 4096, and 128 is the half that rounds.
    HWY_INLINE Weights(double first, double second, double third, double start)
        : weight{unsignedWords(first * 65536), unsignedWords(second * 65536), unsignedWords(third * 65536)},
          // Rounds, and compensates for the bits lost in the products.
          offset(unsignedWords(start * 256 + 128 + 1)) {}

    // Handles the two bytes of each word separately, each moved to or kept in the upper byte so
    // that `weigh` gets sample x 256. The upper byte of each sum is the result and goes back to
    // the place its sample came from.
    template <typename V>
    HWY_INLINE V sum(V a, V b, V c) const {
        const Words words;
        const auto upper = hn::Set(words, 0xFF00);
        const auto even =
            weigh(hn::ShiftLeft<8>(hn::BitCast(words, a)), hn::ShiftLeft<8>(hn::BitCast(words, b)),
                  hn::ShiftLeft<8>(hn::BitCast(words, c)));
        const auto odd = weigh(hn::And(hn::BitCast(words, a), upper), hn::And(hn::BitCast(words, b), upper),
                               hn::And(hn::BitCast(words, c), upper));
        return hn::BitCast(Bytes(), hn::Or(hn::ShiftRight<8>(even), hn::And(odd, upper)));
    }

private:
    // Each MulHigh drops the lower 16 bits and so loses up to 1 per product, which the offset
    // makes up for on average.
    template <typename V>
    HWY_INLINE V weigh(V a, V b, V c) const {
        return hn::Add(hn::Add(hn::MulHigh(a, weight[0]), hn::MulHigh(b, weight[1])),
                       hn::Add(hn::MulHigh(c, weight[2]), offset));
    }
};

void rgbTo420(const std::uint8_t* const in[2], std::uint8_t* const luma[2], std::uint8_t* chroma,
              std::size_t width, bool blueFirst) {
    const Bytes bytes;
    const Words words;
    const SignedWords signedTag;
    // The first weight belongs to the first byte of a pixel, so red and blue weights change places
    // with the layout. They add up to 0.859, so white gives 219 + 16 = 235.
    const auto weights = blueFirst ? Weights(0.098, 0.504, 0.257, 16) : Weights(0.257, 0.504, 0.098, 16);
    const auto lower = hn::Set(words, 0x00FF);

    // Sums have seven fractional bits: the upper half of four pixels x 2^5 times weight x 2^16.
    const auto cbRed = signedWords(-0.148 * 65536), cbGreen = signedWords(-0.291 * 65536);
    const auto crBlue = signedWords(-0.071 * 65536), crGreen = signedWords(-0.368 * 65536);
    const auto strongest = signedWords(0.439 * 65536);
    // 128 in units of 1/128 is the neutral chroma, 64 rounds, and 1 compensates for the products,
    // which are rounded down.
    const auto offset = signedWords(128 * 128 + 64 + 1);
    // Adds horizontal neighbors, which are the two bytes of one word. The result is at most 510.
    const auto pairSums = [&](auto channel) HWY_ATTR {
        const auto pixels = hn::BitCast(words, channel);
        return hn::Add(hn::And(pixels, lower), hn::ShiftRight<8>(pixels));
    };
    // Four pixels add up to at most 1020, and 1020 x 32 = 32640 still fits into a signed word. A
    // larger shift would overflow.
    const auto blocks = [&](auto above, auto below) HWY_ATTR {
        return hn::BitCast(signedTag, hn::ShiftLeft<5>(hn::Add(pairSums(above), pairSums(below))));
    };
    const auto convert = [&](const std::uint8_t* in0, const std::uint8_t* in1, std::uint8_t* luma0,
                             std::uint8_t* luma1, std::uint8_t* pairs) HWY_ATTR {
        hn::Vec<Bytes> a0, b0, c0, a1, b1, c1;
        hn::LoadInterleaved3(bytes, in0, a0, b0, c0);
        hn::LoadInterleaved3(bytes, in1, a1, b1, c1);
        hn::StoreU(weights.sum(a0, b0, c0), bytes, luma0);
        hn::StoreU(weights.sum(a1, b1, c1), bytes, luma1);
        const auto first = blocks(a0, a1), green = blocks(b0, b1), third = blocks(c0, c1);
        // Only the outer channels depend on the layout. Green is always in the middle.
        const auto red = blueFirst ? third : first, blue = blueFirst ? first : third;
        const auto cb = hn::Add(hn::Add(hn::MulHigh(red, cbRed), hn::MulHigh(green, cbGreen)),
                                hn::Add(hn::MulHigh(blue, strongest), offset));
        const auto cr = hn::Add(hn::Add(hn::MulHigh(red, strongest), hn::MulHigh(green, crGreen)),
                                hn::Add(hn::MulHigh(blue, crBlue), offset));
        // No saturation is needed: the sums stay between about 2120 and 30777, which gives 16 to
        // 240. Cb goes to the lower byte and Cr to the upper one, the order of semi-planar chroma.
        const auto cbBytes = hn::ShiftRight<7>(hn::BitCast(words, cb));
        const auto crBytes = hn::ShiftLeft<8>(hn::ShiftRight<7>(hn::BitCast(words, cr)));
        hn::StoreU(hn::BitCast(bytes, hn::Or(cbBytes, crBytes)), bytes, pairs);
    };

    const std::size_t step = hn::Lanes(bytes);
    std::size_t i = 0;
    // Chroma advances by `i` as well, since two pixels produce one pair of two bytes.
    for (; i + step <= width; i += step)
        convert(in[0] + 3 * i, in[1] + 3 * i, luma[0] + i, luma[1] + i, chroma + i);
    // The remaining pixels go through zero-filled buffers, so that neither the input nor the
    // output rows are accessed beyond their ends.
    if (const std::size_t rest = width - i) {
        std::uint8_t last[2][3 * hn::MaxLanes(Bytes())] = {};
        std::uint8_t result[3][hn::MaxLanes(Bytes())];
        for (int row = 0; row < 2; ++row)
            std::memcpy(last[row], in[row] + 3 * i, 3 * rest);
        convert(last[0], last[1], result[0], result[1], result[2]);
        for (int row = 0; row < 2; ++row)
            std::memcpy(luma[row] + i, result[row], rest);
        // With an odd rest, the last pair would mix the final column with the zero padding, so it
        // is not copied: 5 pixels give 4 bytes.
        std::memcpy(chroma + i, result[2], rest / 2 * 2);
    }
}

// A `pixelBytes` other than 3 is treated as 4. The fourth byte has no influence on the result.
void rgbToGray(const std::uint8_t* in, std::uint8_t* out, std::size_t width, RgbLayout layout) {
    const Bytes bytes;
    // These weights add up to 1 and start at 0, so the result uses the full range from 0 to 255.
    const auto weights = layout.blueFirst ? Weights(0.114, 0.587, 0.299, 0) : Weights(0.299, 0.587, 0.114, 0);
    hn::Vec<Bytes> a, b, c, unused;
    if (layout.pixelBytes == 3)
        forEachVector<3, 1>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* gray) HWY_ATTR {
            hn::LoadInterleaved3(bytes, pixels, a, b, c);
            hn::StoreU(weights.sum(a, b, c), bytes, gray);
        });
    else
        forEachVector<4, 1>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* gray) HWY_ATTR {
            hn::LoadInterleaved4(bytes, pixels, a, b, c, unused);
            hn::StoreU(weights.sum(a, b, c), bytes, gray);
        });
}

void grayToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    const Bytes bytes;
    forEachVector<1, 3>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        const auto gray = hn::LoadU(bytes, pixels);
        hn::StoreInterleaved3(gray, gray, gray, bytes, result);
    });
}

// Each step loads its vectors completely before it stores the same number of bytes, which is what
// allows `out` to be `in`.
void exchangeRedBlue(const std::uint8_t* in, std::uint8_t* out, std::size_t width, std::size_t pixelBytes) {
    const Bytes bytes;
    hn::Vec<Bytes> a, b, c, d;
    if (pixelBytes == 3)
        forEachVector<3, 3>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
            hn::LoadInterleaved3(bytes, pixels, a, b, c);
            hn::StoreInterleaved3(c, b, a, bytes, result);
        });
    else
        forEachVector<4, 4>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
            hn::LoadInterleaved4(bytes, pixels, a, b, c, d);
            hn::StoreInterleaved4(c, b, a, d, bytes, result);
        });
}

void dropFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    const Bytes bytes;
    hn::Vec<Bytes> a, b, c, unused;
    forEachVector<4, 3>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        hn::LoadInterleaved4(bytes, pixels, a, b, c, unused);
        hn::StoreInterleaved3(a, b, c, bytes, result);
    });
}

void addFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    const Bytes bytes;
    hn::Vec<Bytes> a, b, c;
    forEachVector<3, 4>(in, out, width, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        hn::LoadInterleaved3(bytes, pixels, a, b, c);
        hn::StoreInterleaved4(a, b, c, hn::Set(bytes, 0xFF), bytes, result);
    });
}

// Writes only complete pairs. A `chromaStep` other than 1 is treated as 2.
void weave422(const std::uint8_t* luma, const std::uint8_t* cb, const std::uint8_t* cr,
              std::size_t chromaStep, std::uint8_t* out, std::size_t pairs) {
    // A separate loop for each step, so that the compiler can use vector instructions.
    const auto weave = [&](std::size_t step) HWY_ATTR {
        // With step 2 and i = 1, bytes 4 to 7 of the output are luma[2], cb[2], luma[3] and cr[2].
        for (std::size_t i = 0; i < pairs; ++i) {
            out[4 * i] = luma[2 * i];
            out[4 * i + 1] = cb[step * i];
            out[4 * i + 2] = luma[2 * i + 1];
            out[4 * i + 3] = cr[step * i];
        }
    };
    if (chromaStep == 1)
        weave(1);
    else
        weave(2);
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

// Each export creates the table of variants that HWY_DYNAMIC_DISPATCH needs, so a new kernel must
// be listed here before a function below can call it.
HWY_EXPORT(yuv422ToRgb);
HWY_EXPORT(rgbTo420);
HWY_EXPORT(rgbToGray);
HWY_EXPORT(grayToRgb);
HWY_EXPORT(exchangeRedBlue);
HWY_EXPORT(dropFourthByte);
HWY_EXPORT(addFourthByte);
HWY_EXPORT(weave422);

void yuv422ToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvRowFormat& format) {
    const std::size_t paired = width / 2 * 2;
    HWY_DYNAMIC_DISPATCH(yuv422ToRgb)(in, out, paired, format);
    if (paired == width)
        return;
    // Builds a complete pair for the last pixel. With 5 pixels and luma first, `last` is in + 8,
    // and the chroma comes from in[5] and in[7]. A row of one pixel has no pair before it and uses
    // the neutral 128.
    const std::size_t luma = format.chromaFirst ? 1 : 0, chroma = 1 - luma;
    const std::uint8_t* last = in + 2 * paired;
    std::uint8_t pair[4] = {}, colors[6];
    pair[luma] = last[luma];
    pair[chroma] = width > 1 ? last[chroma - 4] : 128;
    pair[chroma + 2] = width > 1 ? last[chroma - 2] : 128;
    HWY_DYNAMIC_DISPATCH(yuv422ToRgb)(pair, colors, 2, format);
    // The second pixel of the artificial pair has no meaning, so only the first three bytes are
    // kept.
    std::memcpy(out + 3 * paired, colors, 3);
}

// `levels` needs one entry for each value of the depth, for example 1024 for 10 bits, because its
// size also defines the range.
void yuv422ToRgb48(const std::uint8_t* in, std::uint8_t* out, std::size_t width, const YuvMatrix& matrix,
                   bool chromaFirst, const std::vector<std::uint16_t>& levels) {
    const std::size_t range = levels.size(), luma = chromaFirst ? 1 : 0, chroma = 1 - luma;
    // The offset is given for 8 bits and is scaled to the depth: 16 becomes 64 for 10 bits.
    const double darkest = matrix.lumaOffset * double(range) / 256, brightest = double(range - 1);
    std::uint16_t pair[4] = {};
    // Neutral chroma, which stays in use only if the row has a single pixel.
    pair[chroma] = pair[chroma + 2] = static_cast<std::uint16_t>(range / 2);
    for (std::size_t x = 0; x < width; x += 2) {
        const std::size_t pixels = std::min<std::size_t>(2, width - x);
        // Copies with memcpy because the rows are bytes and need not be aligned for words. For a
        // last single pixel, only luma is replaced, so `pair` keeps the chroma of the previous
        // round.
        if (pixels == 2)
            std::memcpy(pair, in + 4 * x, 8);
        else
            std::memcpy(&pair[luma], in + 4 * x + 2 * luma, 2);
        const double cb = pair[chroma] - double(range / 2), cr = pair[chroma + 2] - double(range / 2);
        for (std::size_t i = 0; i < pixels; ++i) {
            const double gray = matrix.lumaScale * (pair[luma + 2 * i] - darkest);
            const double colors[] = {gray + matrix.redCr * cr,
                                     gray - matrix.greenCr * cr - matrix.greenCb * cb,
                                     gray + matrix.blueCb * cb};
            std::uint16_t result[3];
            // Clamping must precede the cast, since a negative double cannot be converted to an
            // index. The cast cuts off the fraction: luma 940 of 10 bits with neutral chroma gives
            // 1019.66 with bt601 and selects entry 1019.
            for (std::size_t color = 0; color < 3; ++color)
                result[color] = levels[static_cast<std::size_t>(std::clamp(colors[color], 0.0, brightest))];
            std::memcpy(out + 6 * (x + i), result, sizeof result);
        }
    }
}

void rgbTo420(const std::uint8_t* const in[2], std::uint8_t* const luma[2], std::uint8_t* chroma,
              std::size_t width, bool blueFirst) {
    HWY_DYNAMIC_DISPATCH(rgbTo420)(in, luma, chroma, width, blueFirst);
}

void rgbToGray(const std::uint8_t* in, std::uint8_t* out, std::size_t width, RgbLayout layout) {
    HWY_DYNAMIC_DISPATCH(rgbToGray)(in, out, width, layout);
}

void grayToRgb(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    HWY_DYNAMIC_DISPATCH(grayToRgb)(in, out, width);
}

void exchangeRedBlue(const std::uint8_t* in, std::uint8_t* out, std::size_t width, std::size_t pixelBytes) {
    HWY_DYNAMIC_DISPATCH(exchangeRedBlue)(in, out, width, pixelBytes);
}

void dropFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    HWY_DYNAMIC_DISPATCH(dropFourthByte)(in, out, width);
}

void addFourthByte(const std::uint8_t* in, std::uint8_t* out, std::size_t width) {
    HWY_DYNAMIC_DISPATCH(addFourthByte)(in, out, width);
}

void weave422(const std::uint8_t* luma, const std::uint8_t* cb, const std::uint8_t* cr,
              std::size_t chromaStep, std::uint8_t* out, std::size_t width) {
    const std::size_t pairs = width / 2;
    HWY_DYNAMIC_DISPATCH(weave422)(luma, cb, cr, chromaStep, out, pairs);
    // With 5 pixels, `pairs` is 2: luma[4] goes to byte 8 and the Cb of the second pair to byte 9,
    // which ends the row at 2 x 5 bytes. There is no room for a Cr.
    if (width % 2 == 1) {
        out[4 * pairs] = luma[2 * pairs];
        out[4 * pairs + 1] = pairs > 0 ? cb[chromaStep * (pairs - 1)] : 128;
    }
}

} // namespace Common::VideoProcessor
#endif
