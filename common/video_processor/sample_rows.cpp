/*
 * Converts rows of samples: shifts them, changes their size, exchanges or separates the halves of
 * groups, finds and stretches the range of their values, and unpacks samples of 10 or 12 bits.
 * Highway compiles the functions once per target, and those under `HWY_ONCE` call the version for
 * the processor. The tables for `unpackBits` are calculated at compile time and are the same for
 * all targets, so a guard prevents a second definition when the file is included again. No state
 * is kept between calls.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/sample_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/sample_rows.h"
#include "common/video_processor/vector_row-inl.h"

#include <algorithm>
#include <array>
#include <limits>

#ifndef OSTREL_BIT_LAYOUTS
#define OSTREL_BIT_LAYOUTS
namespace Common::VideoProcessor {
namespace {

/// How to unpack eight samples into a block of eight words, for up to four blocks in a vector. Each word
/// first gets the two bytes that contain its sample. Then, the sample is (word x upper >> shift & upperMask)
/// | (word x lower >> 4 & lowerMask).
struct BitLayout {
    // This is enough for vectors of 64 bytes. Shorter ones use only the beginning of each table.
    static constexpr std::size_t blocks = 4;

    std::size_t blockBytes;
    int shift;
    std::uint16_t upperMask, lowerMask;
    alignas(64) std::array<std::uint32_t, 4 * blocks> dwords{}; ///< moves each block's bytes into it
    alignas(64) std::array<std::uint8_t, 16 * blocks> bytes{};  ///< the two bytes of each word, lower first
    alignas(64) std::array<std::uint16_t, 8 * blocks> upper{}, lower{};
};

constexpr BitLayout bitLayout(BitPacking packing) {
    const bool pairs = packing == BitPacking::Pair10 || packing == BitPacking::Pair12;
    const bool highestFirst = packing == BitPacking::Msb10;
    const unsigned depth = packing == BitPacking::Lsb12 || packing == BitPacking::Pair12 ? 12 : 10;

    // Eight samples take up 10 or 12 bytes, depending on the depth. Pairs have three bytes at both
    // depths, so eight samples always take up 12. Without pairs, the lower mask stays 0 and the
    // upper part is the whole sample.
    BitLayout layout{pairs ? 12 : depth, static_cast<int>(16 - depth), 0xFFFF, 0};
    // The outer bytes of a pair contain the upper eight bits of one sample each, and the middle
    // byte has the lowest bits of both. For 10 bits, the masks are 3 and 0x3FC.
    if (pairs) {
        layout.lowerMask = static_cast<std::uint16_t>((1U << (depth - 8)) - 1);
        layout.upperMask = static_cast<std::uint16_t>(0xFFU << (depth - 8));
    }
    for (std::size_t word = 0; word < 8 * BitLayout::blocks; ++word) {
        const std::size_t block = word / 8, sample = word % 8;
        // `TableLookupBytes` can't reach into another 16-byte block, so whole double words are
        // moved first. With 10 bytes per block, block 1 starts at byte 10. It is loaded from
        // double word 2, which is byte 8, and its samples start at offset 2.
        const std::size_t dword = block * layout.blockBytes / 4;
        for (std::size_t i = 0; i < 4; ++i)
            layout.dwords[4 * block + i] = static_cast<std::uint32_t>(dword + i);

        // At both depths, the samples of pairs are 12 bits apart, which puts samples 0 to 3 at the
        // bytes 0, 1, 3 and 4.
        const std::size_t bit = pairs ? 12 * sample : depth * sample;
        const auto first = static_cast<std::uint8_t>(block * layout.blockBytes - 4 * dword + bit / 8);
        // In a pair, the middle byte is the lower one for both samples.
        const bool middleFirst = pairs && sample % 2 == 1;
        // Words are little-endian, so if the highest bits come first, the two bytes have to change
        // places.
        const bool lowerFirst = middleFirst || (!pairs && !highestFirst);
        layout.bytes[2 * word] = lowerFirst ? first : first + 1;
        layout.bytes[2 * word + 1] = lowerFirst ? first + 1 : first;

        // The multiplications remove the bits of the next higher samples.
        layout.upper[word] = static_cast<std::uint16_t>(pairs          ? 1
                                                        : highestFirst ? 1U << bit % 8
                                                                       : 1U << (16 - depth - bit % 8));
        // In the middle byte, the bits of the even sample start at bit 0 and those of the odd one
        // at bit 4. Both are later shifted right by 4, which the factor 16 cancels for the even
        // sample.
        layout.lower[word] = sample % 2 == 0 ? 16 : 1;
    }
    return layout;
}

/// In the order of `BitPacking`.
constexpr BitLayout bitLayouts[] = {bitLayout(BitPacking::Lsb10), bitLayout(BitPacking::Lsb12),
                                    bitLayout(BitPacking::Msb10), bitLayout(BitPacking::Pair10),
                                    bitLayout(BitPacking::Pair12)};

} // namespace
} // namespace Common::VideoProcessor
#endif

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

using DoubleWords = hn::ScalableTag<std::uint32_t>;
using SignedDoubleWords = hn::ScalableTag<std::int32_t>;

// Positive `bits` shift to the right, negative ones to the left. The row is changed in place.
template <typename Tag>
HWY_INLINE void shiftSamples(std::uint8_t* row, std::size_t samples, std::int32_t bits) {
    constexpr std::size_t sampleBytes = sizeof(hn::TFromD<Tag>);
    const Bytes bytes;
    const Tag tag;
    forEachVector<1, 1>(row, row, samples * sampleBytes,
                        [&](const std::uint8_t* in, std::uint8_t* out) HWY_ATTR {
                            const auto values = hn::BitCast(tag, hn::LoadU(bytes, in));
                            const auto shifted = bits > 0 ? hn::ShiftRightSame(values, bits)
                                                          : hn::ShiftLeftSame(values, -bits);
                            hn::StoreU(hn::BitCast(bytes, shifted), bytes, out);
                        });
}

// Samples of 4 bytes are signed, so a shift to the right repeats the sign. Smaller ones are filled
// with zeros.
void shiftRow(std::uint8_t* row, std::size_t samples, std::size_t sampleBytes, std::int32_t bits) {
    if (sampleBytes == 1)
        shiftSamples<Bytes>(row, samples, bits);
    else if (sampleBytes == 2)
        shiftSamples<Words>(row, samples, bits);
    else
        shiftSamples<SignedDoubleWords>(row, samples, bits);
}

// `shift` must move the highest bit of the samples to bit 15, so it is 6 for 10 bits. Then 1023
// becomes 65472, and the result is (65472 - 255 + 128) >> 8 = 255.
void scale16To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, unsigned shift) {
    const Bytes bytes;
    const Words words;
    const auto half = hn::Set(words, 128);
    const auto scale = [&](const std::uint8_t* pixels) HWY_ATTR {
        const auto value =
            hn::ShiftLeftSame(hn::BitCast(words, hn::LoadU(bytes, pixels)), static_cast<int>(shift));
        // Subtracting 1/256 of the value scales it by 255/256, so that 65535 doesn't become 256
        // after rounding. The sum is at most 65408 and can't overflow.
        return hn::BitCast(bytes, hn::Add(hn::Sub(value, hn::ShiftRight<8>(value)), half));
    };
    forEachVector<2, 1>(in, out, samples, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        const auto low = scale(pixels), high = scale(pixels + hn::Lanes(bytes));
        hn::StoreU(hn::ConcatOdd(bytes, high, low), bytes, result); // the words' upper bytes
    });
}

void scale32To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples) {
    for (std::size_t i = 0; i < samples; ++i) {
        std::int32_t value;
        std::memcpy(&value, in + 4 * i, 4);
        // This is the same scaling for signed samples: the lowest value becomes 0, zero becomes
        // 128 and the highest value 255. `value >> 8` has the sign of `value`, so the difference
        // can't overflow.
        out[i] = static_cast<std::uint8_t>(((value - (value >> 8)) >> 24) + 128);
    }
}

void widen8To16(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, bool fullRange) {
    const Bytes bytes;
    // With `fullRange`, the byte is repeated, which multiplies it by 257, so 255 becomes 65535.
    // Otherwise, the upper byte is 0 and the number stays the same.
    const auto upperMask = hn::Set(bytes, fullRange ? 0xFF : 0);
    forEachVector<1, 2>(in, out, samples, [&](const std::uint8_t* values, std::uint8_t* result) HWY_ATTR {
        const auto lower = hn::LoadU(bytes, values);
        hn::StoreInterleaved2(lower, hn::And(lower, upperMask), bytes, result);
    });
}

template <typename Tag>
HWY_INLINE void exchangeGroups(const std::uint8_t* in, std::uint8_t* out, std::size_t groups) {
    constexpr std::size_t groupBytes = sizeof(hn::TFromD<Tag>);
    const Bytes bytes;
    const Tag tag;
    forEachVector<1, 1>(
        in, out, groups * groupBytes, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
            const auto values = hn::BitCast(tag, hn::LoadU(bytes, pixels));
            // In groups of 2 bytes, 0x1234 becomes 0x3412. In groups of 4 bytes, the shifts are by
            // 16 bits, so two 16-bit samples change places, but each keeps its byte order.
            const auto exchanged =
                hn::Or(hn::ShiftLeft<4 * groupBytes>(values), hn::ShiftRight<4 * groupBytes>(values));
            hn::StoreU(hn::BitCast(bytes, exchanged), bytes, result);
        });
}

void exchangeHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes) {
    if (groupBytes == 2)
        exchangeGroups<Words>(in, out, groups);
    else
        exchangeGroups<DoubleWords>(in, out, groups);
}

// `Tag` is the type of a half, not of a group. The input is twice as long as the output.
template <typename Tag>
HWY_INLINE void takeFromGroups(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, bool upper) {
    const Bytes bytes;
    const Tag tag;
    const std::size_t outBytes = groups * sizeof(hn::TFromD<Tag>);
    forEachVector<2, 1>(in, out, outBytes, [&](const std::uint8_t* pixels, std::uint8_t* result) HWY_ATTR {
        const auto low = hn::BitCast(tag, hn::LoadU(bytes, pixels));
        const auto high = hn::BitCast(tag, hn::LoadU(bytes, pixels + hn::Lanes(bytes)));
        // The odd lanes are the upper halves, which come second in memory.
        const auto half = upper ? hn::ConcatOdd(tag, high, low) : hn::ConcatEven(tag, high, low);
        hn::StoreU(hn::BitCast(bytes, half), bytes, result);
    });
}

void takeHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes,
                bool upper) {
    if (groupBytes == 2)
        takeFromGroups<Bytes>(in, out, groups, upper);
    else
        takeFromGroups<Words>(in, out, groups, upper);
}

template <typename Sample>
SampleRange rangeWithin(const std::uint8_t* in, std::size_t samples, SampleRange window) {
    constexpr auto maxValue = std::numeric_limits<Sample>::max();
    // No sample can be as high as this window, and the conversion to `Sample` would cut off bits
    // of its lower end.
    if (window.lowest > maxValue)
        return {};
    const hn::ScalableTag<Sample> tag;
    const Bytes bytes;
    const Sample from = static_cast<Sample>(window.lowest),
                 to = std::min<std::uint16_t>(window.highest, maxValue);
    const auto lowestInside = hn::Set(tag, from), highestInside = hn::Set(tag, to);
    // These start values are neutral: any sample inside the window is at most `maxValue` and at
    // least 0.
    auto lowest = hn::Set(tag, maxValue), highest = hn::Zero(tag);
    const std::size_t step = hn::Lanes(tag);
    std::size_t i = 0;
    for (; i + step <= samples; i += step) {
        const auto values = hn::BitCast(tag, hn::LoadU(bytes, in + sizeof(Sample) * i));
        // A value is inside if limiting it to the window doesn't change it. For a window from 16
        // to 235, 240 becomes 235 and is ignored.
        const auto inside = hn::Eq(hn::Min(hn::Max(values, lowestInside), highestInside), values);
        // Samples outside are replaced by the current minimum here and by 0 for the maximum, so
        // they have no effect.
        lowest = hn::Min(lowest, hn::IfThenElse(inside, values, lowest));
        highest = hn::Max(highest, hn::IfThenElseZero(inside, values));
    }
    Sample minima[hn::MaxLanes(tag)], maxima[hn::MaxLanes(tag)];
    hn::StoreU(lowest, tag, minima);
    hn::StoreU(highest, tag, maxima);
    // Only `step` elements were stored. The arrays can be longer, because their size is the upper
    // limit for the target.
    SampleRange range{*std::min_element(minima, minima + step), *std::max_element(maxima, maxima + step)};
    // If no sample was inside, the start values are still there, with the minimum above the
    // maximum. They must not count as samples in the next loop.
    if (range.lowest > range.highest)
        range = {};
    for (; i < samples; ++i) {
        Sample value;
        std::memcpy(&value, in + sizeof value * i, sizeof value);
        if (value >= from && value <= to)
            range = {std::min<std::uint16_t>(range.lowest, value),
                     std::max<std::uint16_t>(range.highest, value)};
    }
    return range;
}

SampleRange rangeOfSamples(const std::uint8_t* in, std::size_t samples, std::size_t sampleBytes,
                           SampleRange window) {
    return sampleBytes == 1 ? rangeWithin<std::uint8_t>(in, samples, window)
                            : rangeWithin<std::uint16_t>(in, samples, window);
}

template <typename Sample>
void stretch(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, SampleRange from,
             std::uint16_t fullScale) {
    const hn::ScalableTag<double> doubles;
    // The doubles determine the number of lanes, so each step only processes as many samples as
    // there are doubles in a vector.
    const hn::Rebind<std::int32_t, decltype(doubles)> integers;
    const hn::Rebind<Sample, decltype(doubles)> tag;
    const hn::Repartition<std::uint8_t, decltype(tag)> bytes;
    // The range from 64 to 191 has 128 values, so for a full scale of 255, the factor is 2: 64
    // becomes 0, 100 becomes 72 and 191 becomes 254. `from` must not be empty, or the divisor can
    // become zero.
    const double scale = (fullScale + 1.0) / (from.highest - from.lowest + 1);
    const auto scales = hn::Set(doubles, scale);
    const auto lowest = hn::Set(tag, static_cast<Sample>(from.lowest));
    const auto highest = hn::Set(tag, static_cast<Sample>(from.highest));
    const auto fullScales = hn::Set(tag, static_cast<Sample>(fullScale));
    std::size_t i = 0;
    for (; i + hn::Lanes(tag) <= samples; i += hn::Lanes(tag)) {
        const auto value = hn::BitCast(tag, hn::LoadU(bytes, in + sizeof(Sample) * i));
        // The subtraction stops at 0, so samples below the range become 0.
        const auto above = hn::PromoteTo(integers, hn::SaturatedSub(value, lowest));
        // The conversion to integers cuts off the fraction, like the one in the next loop. Both
        // loops therefore give the same results.
        const auto stretched =
            hn::DemoteTo(tag, hn::DemoteTo(integers, hn::Mul(hn::PromoteTo(doubles, above), scales)));
        // The factor would take samples above the range past the full scale, so they are set to it
        // instead.
        const auto inside = hn::Eq(hn::Max(value, highest), highest);
        hn::StoreU(hn::BitCast(bytes, hn::IfThenElse(inside, stretched, fullScales)), bytes,
                   out + sizeof(Sample) * i);
    }
    for (; i < samples; ++i) {
        Sample value;
        std::memcpy(&value, in + sizeof value * i, sizeof value);
        value = static_cast<Sample>(value > from.highest  ? fullScale
                                    : value < from.lowest ? 0
                                                          : (value - from.lowest) * scale);
        std::memcpy(out + sizeof value * i, &value, sizeof value);
    }
}

void stretchSamples(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, std::size_t sampleBytes,
                    SampleRange from, std::uint16_t fullScale) {
    if (sampleBytes == 1)
        stretch<std::uint8_t>(in, out, samples, from, fullScale);
    else
        stretch<std::uint16_t>(in, out, samples, from, fullScale);
}

// `readable` is the number of bytes that can be read from `in`. If it is too small for `samples`,
// the missing bytes count as zeros.
void unpackBits(const std::uint8_t* in, std::size_t readable, std::uint8_t* out, std::size_t samples,
                BitPacking packing) {
    const Bytes bytes;
    const Words words;
    const DoubleWords dwords;
    const BitLayout& layout = bitLayouts[static_cast<std::size_t>(packing)];
    // Entry i of the table has to belong to the `BitPacking` with the value i, because this is a
    // plain index without a check.
    const auto blocks = hn::SetTableIndices(dwords, layout.dwords.data());
    const auto byteIndices = hn::Load(bytes, layout.bytes.data());
    const auto upper = hn::Load(words, layout.upper.data());
    const auto lower = hn::Load(words, layout.lower.data());
    const auto upperMask = hn::Set(words, layout.upperMask);
    const auto lowerMask = hn::Set(words, layout.lowerMask);

    const auto unpack = [&](const std::uint8_t* packed, std::uint8_t* result) HWY_ATTR {
        const auto spread = hn::TableLookupLanes(hn::BitCast(dwords, hn::LoadU(bytes, packed)), blocks);
        const auto word = hn::BitCast(words, hn::TableLookupBytes(hn::BitCast(bytes, spread), byteIndices));
        // With `Pair10`, the bytes 0x80, 0x21 and 0x40 give the words 0x8021 and 0x4021. The upper
        // parts are 0x200 and 0x100, the lower ones 1 and 2, so the samples are 0x201 and 0x102.
        const auto high = hn::And(hn::ShiftRightSame(hn::Mul(word, upper), layout.shift), upperMask);
        const auto low = hn::And(hn::ShiftRight<4>(hn::Mul(word, lower)), lowerMask);
        hn::StoreU(hn::BitCast(bytes, hn::Or(high, low)), bytes, result);
    };
    // The input advances by less than a vector: with 16-byte vectors, eight samples use only 10 or
    // 12 of the loaded bytes.
    const std::size_t step = hn::Lanes(words), stepBytes = step / 8 * layout.blockBytes;
    // Each load reads a whole vector, so there must be enough bytes for it, even if the samples
    // end earlier.
    while (samples >= step && readable >= hn::Lanes(bytes)) {
        unpack(in, out);
        in += stepBytes, readable -= stepBytes;
        out += 2 * step, samples -= step;
    }
    // The rest is unpacked through buffers, sometimes in several rounds. For 16 samples in 20
    // bytes and 16-byte vectors, the first loop stops after eight samples, because the remaining
    // 10 bytes are too few for a load.
    while (samples > 0) {
        const std::size_t count = std::min(samples, step);
        std::uint8_t last[hn::MaxLanes(Bytes())] = {}, result[hn::MaxLanes(Bytes())];
        std::memcpy(last, in, std::min(readable, sizeof last));
        unpack(last, result);
        // Only the requested samples are copied, so that nothing is written after the end of the
        // output.
        std::memcpy(out, result, 2 * count);
        // Near the end, a step can be longer than the remaining input. The limit keeps `readable`
        // from wrapping around.
        const std::size_t done = std::min(readable, stepBytes);
        in += done, readable -= done;
        out += 2 * count, samples -= count;
    }
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

// Each of these tables contains the function for every compiled target.
HWY_EXPORT(shiftRow);
HWY_EXPORT(scale16To8);
HWY_EXPORT(scale32To8);
HWY_EXPORT(widen8To16);
HWY_EXPORT(exchangeHalves);
HWY_EXPORT(takeHalves);
HWY_EXPORT(rangeOfSamples);
HWY_EXPORT(stretchSamples);
HWY_EXPORT(unpackBits);

void shiftRow(std::uint8_t* row, std::size_t samples, std::size_t sampleBytes, std::int32_t bits) {
    HWY_DYNAMIC_DISPATCH(shiftRow)(row, samples, sampleBytes, bits);
}

void scale16To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, unsigned shift) {
    HWY_DYNAMIC_DISPATCH(scale16To8)(in, out, samples, shift);
}

void scale32To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples) {
    HWY_DYNAMIC_DISPATCH(scale32To8)(in, out, samples);
}

void widen8To16(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, bool fullRange) {
    HWY_DYNAMIC_DISPATCH(widen8To16)(in, out, samples, fullRange);
}

void exchangeHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes) {
    HWY_DYNAMIC_DISPATCH(exchangeHalves)(in, out, groups, groupBytes);
}

// In the code for the targets, this function is called `takeHalves`.
void copyHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes,
                bool upper) {
    HWY_DYNAMIC_DISPATCH(takeHalves)(in, out, groups, groupBytes, upper);
}

SampleRange rangeOfSamples(const std::uint8_t* in, std::size_t samples, std::size_t sampleBytes,
                           SampleRange window) {
    return HWY_DYNAMIC_DISPATCH(rangeOfSamples)(in, samples, sampleBytes, window);
}

void stretchSamples(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, std::size_t sampleBytes,
                    SampleRange from, std::uint16_t fullScale) {
    HWY_DYNAMIC_DISPATCH(stretchSamples)(in, out, samples, sampleBytes, from, fullScale);
}

void unpackBits(const std::uint8_t* in, std::size_t readable, std::uint8_t* out, std::size_t samples,
                BitPacking packing) {
    HWY_DYNAMIC_DISPATCH(unpackBits)(in, readable, out, samples, packing);
}

} // namespace Common::VideoProcessor
#endif
