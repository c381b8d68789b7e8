/*
 * Mixes, halves and picks samples for the rows of resized pictures. Highway includes the file
 * again for each target, so the code up to `HWY_AFTER_NAMESPACE` exists once per instruction set,
 * while the part under `HWY_ONCE` exists once and forwards `resizeRow` and `halveRow` to the
 * version for the processor. A `RowMix` is calculated first and then only read, so rows can share
 * it. `resizeRow` mixes the two source rows into the workspace and then the columns from there
 * into the output. Calls that run at the same time therefore need separate workspaces.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/resize_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/resize_rows.h"
#include "common/video_processor/vector_row-inl.h"

#include <algorithm>
#include <cmath>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

/// Mixes two rows of 8-bit samples. The result is multiplied by 2^7.
void mixRows(const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight, std::int16_t* out,
             std::size_t samples) {
    // Samples are multiplied by 128: 255 becomes 32640, so both the values and their differences
    // fit in a signed word.
    const SignedWords words;
    const hn::Rebind<std::uint8_t, SignedWords> bytes;
    // A weight just below 1 can round to 32768, which would turn negative in a signed word.
    const auto weight = static_cast<std::int16_t>(std::min(std::lround(lowerWeight * 32768), 32767L));
    const auto weights = hn::Set(words, weight);
    std::size_t i = 0;
    for (; i + hn::Lanes(words) <= samples; i += hn::Lanes(words)) {
        const auto a = hn::ShiftLeft<7>(hn::PromoteTo(words, hn::LoadU(bytes, upper + i)));
        const auto b = hn::ShiftLeft<7>(hn::PromoteTo(words, hn::LoadU(bytes, lower + i)));
        // `MulFixedPoint15` returns (x * weight + 0x4000) >> 15. For the samples 10 and 20 with
        // weight 0.5, the result is 1280 + 640 = 1920, which is 15 * 128.
        hn::StoreU(hn::Add(a, hn::MulFixedPoint15(hn::Sub(b, a), weights)), words, out + i);
    }
    // The rest of the row is rounded in the same way, so a sample doesn't depend on the length of
    // the vectors.
    for (; i < samples; ++i)
        out[i] = static_cast<std::int16_t>((upper[i] << 7) +
                                           (((lower[i] - upper[i]) * 128 * weight + 0x4000) >> 15));
}

/// Each group of four lanes contains either four columns or the channels of one column.
template <std::size_t channels>
void mixColumns(const RowMix& mix, const std::int16_t* in, std::uint8_t* out) {
    // The two weights of a column add up to 2^14 and the mixed rows are multiplied by 2^7, so the
    // sums are divided by 2^21. The largest sum, 32640 * 2^14 + `half`, is about 536 million and
    // fits in 32 bits.
    constexpr int weightBits = 14, sampleBits = 7, shift = weightBits + sampleBits;
    constexpr std::int32_t half = 1 << (shift - 1);
    // These vectors have 16 bytes on every target, because `RowMix` calculates the byte indices
    // for eight words.
    const hn::Full128<std::int32_t> sums;
    const hn::Full128<std::int16_t> words;
    const hn::Full128<std::uint8_t> bytes;
    using Sums = hn::Vec<hn::Full128<std::int32_t>>;

    const Neighbours* const columns = mix.columns.data();
    const std::int32_t* const weights = mix.weights.data();
    const std::uint8_t* const byteIndices = mix.byteIndices.data();
    const std::size_t width = mix.columns.size();
    const auto rounding = hn::Set(sums, half);

    // Returns four finished samples as double words. `HWY_ATTR` is needed because a lambda doesn't
    // inherit the instruction set of the function around it.
    const auto four = [&](std::size_t column) HWY_ATTR {
        // This reads eight words even if fewer are needed. The workspace has room for them after
        // the last pixel.
        const auto source = hn::BitCast(bytes, hn::LoadU(words, in + channels * columns[column].first));
        const auto order = hn::LoadU(bytes, channels == 1 ? byteIndices + 4 * column : byteIndices);
        const Sums weight =
            channels == 1 ? hn::LoadU(sums, weights + column) : hn::Set(sums, weights[column]);
        // Puts the left and the right sample of each lane side by side, in the order of the two
        // weights, so that the products of a lane can be added.
        const auto leftAndRight = hn::BitCast(words, hn::TableLookupBytes(source, order));
        // On ARM, half of the products are added to `secondSum`. On x86-64, it stays zero.
        Sums secondSum = hn::Zero(sums);
        const Sums firstSum = hn::ReorderWidenMulAccumulate(sums, leftAndRight, hn::BitCast(words, weight),
                                                            hn::Zero(sums), secondSum);
        const Sums mixed = hn::RearrangeToOddPlusEven(firstSum, secondSum);
        return hn::ShiftRight<shift>(hn::Add(mixed, rounding));
    };

    std::size_t column = 0;
    // There are no indices if the row has one channel and fewer than four columns, or if four
    // columns are too far apart. The last loop then does the whole row.
    if (!mix.byteIndices.empty()) {
        // With three channels, a fourth sample is written, too. The next pixel overwrites it.
        constexpr std::size_t step = channels == 1 ? 4 : 1, spare = channels == 3 ? 2 : 0;
        // With three channels, the fourth lane repeats the first channel. This order closes the
        // gaps, so that four pixels take up 12 bytes.
        alignas(16) static constexpr std::uint8_t threeOfFour[16] = {0,  1,  2,  4,  5, 6, 8, 9,
                                                                     10, 12, 13, 14, 0, 0, 0, 0};
        const auto packing = hn::Load(bytes, threeOfFour);
        // Each store writes 16 bytes. With three channels, that is four more than the pixels need,
        // and the two spare pixels keep them within the row.
        for (; column + 4 * step + spare <= width; column += 4 * step) {
            const auto low = hn::ReorderDemote2To(words, four(column), four(column + step));
            const auto high = hn::ReorderDemote2To(words, four(column + 2 * step), four(column + 3 * step));
            // The values are at most 255, so the lower byte of each word is the whole sample.
            auto result = hn::ConcatEven(bytes, hn::BitCast(bytes, high), hn::BitCast(bytes, low));
            if constexpr (channels == 3)
                result = hn::TableLookupBytes(result, packing);
            hn::StoreU(result, bytes, out + channels * column);
        }
    }
    for (; column < width; ++column) {
        const std::int16_t* const source = in + channels * columns[column].first;
        // The upper word contains the right weight. The left one follows from the sum of 2^14.
        const std::int32_t right = weights[column] >> 16, left = (1 << weightBits) - right;
        for (std::size_t i = 0; i < channels; ++i)
            out[channels * column + i] =
                static_cast<std::uint8_t>((source[i] * left + source[i + channels] * right + half) >> shift);
    }
}

template <typename Sample>
Sample sampleAt(const std::uint8_t* row, std::size_t index) {
    Sample sample;
    // The address may not be a multiple of the sample size, so the bytes are copied.
    std::memcpy(&sample, row + sizeof sample * index, sizeof sample);
    return sample;
}

/// Returns the weighted mean of `a` and `b`, with `weight` for `b`. On processors with a fused multiply-add
/// instruction, the result is rounded only once.
template <typename Real>
HWY_INLINE Real mean(Real a, Real b, Real weight) {
#if HWY_NATIVE_FMA
    return std::fma(b - a, weight, a);
#else
    return a + (b - a) * weight;
#endif
}

/// For samples of more than a byte.
template <typename Sample, typename Real>
void mixWideRow(const RowMix& mix, const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight,
                std::uint8_t* out, Real* mixed) {
    const Real weight = static_cast<Real>(lowerWeight);
    for (std::size_t i = 0; i < mix.sourceSamples; ++i)
        mixed[i] = mean<Real>(sampleAt<Sample>(upper, i), sampleAt<Sample>(lower, i), weight);
    for (const Neighbours& column : mix.columns) {
        const Real* source = mixed + mix.channels * column.first;
        const Real right = static_cast<Real>(column.second);
        for (std::size_t i = 0; i < mix.channels; ++i, ++source, out += sizeof(Sample)) {
            // If `first` is the last source pixel, its neighbor is one of the zeros after the
            // mixed samples. The weight must be 0 then, or the pixel becomes darker.
            const Real value = mean(source[0], source[mix.channels], right);
            // The conversion cuts off the fraction, so 0.5 is added to round to the nearest value.
            const Sample sample = static_cast<Sample>(value + Real(0.5));
            std::memcpy(out, &sample, sizeof sample);
        }
    }
}

void resizeRow(const RowMix& mix, const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight,
               std::uint8_t* out, std::uint8_t* workspace) {
    // A `float` has 24 significant bits and a `double` has 53, so they hold samples of 16 and 32
    // bits exactly.
    if (mix.sampleBytes == 2)
        return mixWideRow<std::uint16_t>(mix, upper, lower, lowerWeight, out,
                                         reinterpret_cast<float*>(workspace));
    if (mix.sampleBytes == 4)
        return mixWideRow<std::uint32_t>(mix, upper, lower, lowerWeight, out,
                                         reinterpret_cast<double*>(workspace));
    auto* const mixed = reinterpret_cast<std::int16_t*>(workspace);
    mixRows(upper, lower, lowerWeight, mixed, mix.sourceSamples);
    if (mix.channels == 1)
        mixColumns<1>(mix, mixed, out);
    else if (mix.channels == 3)
        mixColumns<3>(mix, mixed, out);
    else
        mixColumns<4>(mix, mixed, out);
}

// `samples` is the length of the result. Each source row needs twice as many.
void halveRow(const std::uint8_t* upper, const std::uint8_t* lower, std::uint8_t* out, std::size_t samples) {
    const Bytes bytes;
    const Words words;
    const auto lowerHalf = hn::Set(words, 0xFF);
    const auto two = hn::Set(words, 2);
    // Adds neighboring bytes as words. Even the sum of four samples and the rounding is at most
    // 1022.
    const auto pairs = [&](const std::uint8_t* row) HWY_ATTR {
        const auto both = hn::BitCast(words, hn::LoadU(bytes, row));
        return hn::Add(hn::And(both, lowerHalf), hn::ShiftRight<8>(both));
    };
    const auto means = [&](std::size_t i) HWY_ATTR {
        // For example, 1, 2, 3 and 5 become (11 + 2) >> 2 = 3.
        const auto sum = hn::Add(hn::Add(pairs(upper + i), pairs(lower + i)), two);
        return hn::BitCast(bytes, hn::ShiftRight<2>(sum));
    };
    std::size_t i = 0;
    for (; i + hn::Lanes(bytes) <= samples; i += hn::Lanes(bytes))
        hn::StoreU(hn::ConcatEven(bytes, means(2 * i + hn::Lanes(bytes)), means(2 * i)), bytes, out + i);
    for (; i < samples; ++i)
        out[i] = static_cast<std::uint8_t>(
            (upper[2 * i] + upper[2 * i + 1] + lower[2 * i] + lower[2 * i + 1] + 2) / 4);
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

// Creates a table with one function per target, from which `HWY_DYNAMIC_DISPATCH` chooses.
HWY_EXPORT(resizeRow);
HWY_EXPORT(halveRow);

RowMix::RowMix(const std::vector<Neighbours>& columns, std::size_t sourceWidth, std::size_t channels,
               std::size_t sampleBytes)
    : sourceSamples(sourceWidth * channels), channels(channels), sampleBytes(sampleBytes), columns(columns) {
    // `mixWideRow` takes its weights directly from `columns`, so wider samples need no tables.
    if (sampleBytes != 1)
        return;
    for (const Neighbours& column : columns) {
        // For 0.25, the right weight is 4096 and the left one 12288. Since the left one is the
        // difference, the sum is exact and areas of equal samples keep their value.
        const auto right = static_cast<std::int32_t>(std::lround(column.second * (1 << 14)));
        weights.push_back(right << 16 | ((1 << 14) - right));
    }

    constexpr std::size_t vectorWords = 8;
    const auto addByteIndices = [&](std::size_t left, std::size_t right) {
        // Samples are words here, so each needs the indices of two bytes: samples 1 and 2 give 2,
        // 3, 4 and 5.
        for (const std::size_t index : {2 * left, 2 * left + 1, 2 * right, 2 * right + 1})
            byteIndices.push_back(static_cast<std::uint8_t>(index));
    };
    // The order is the same for all columns, so one vector of indices is enough. With three
    // channels, it has the pairs 0 and 3, 1 and 4, 2 and 5, and again 0 and 3.
    if (channels > 1) {
        for (std::size_t i = 0; i < 4; ++i)
            addByteIndices(i % channels, i % channels + channels);
        return;
    }
    for (std::size_t i = 0; i + 4 <= columns.size(); i += 4)
        for (std::size_t j = i; j < i + 4; ++j) {
            // Positions count from the first of the four columns, where `mixColumns` loads its
            // vector. For source pixels 0, 3, 6 and 9, the last column would need words 9 and 10,
            // but the vector ends with word 7.
            const std::size_t left = columns[j].first - columns[i].first;
            if (left + 1 >= vectorWords) { // happens if the picture becomes much smaller
                // `mixColumns` only checks whether the table is empty, so an incomplete one must
                // not remain. The weights are kept for its plain loop.
                byteIndices.clear();
                return;
            }
            addByteIndices(left, left + 1);
        }
}

// Each sample gets twice its size: a word for 1 byte, a `float` for 2 bytes or a `double` for 4
// bytes.
std::vector<std::uint8_t> RowMix::workspace() const {
    // Includes space after the row for the last pixel's neighbor and for the rest of a vector.
    return std::vector<std::uint8_t>((sourceSamples + channels + 8) * 2 * sampleBytes);
}

void resizeRow(const RowMix& mix, const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight,
               std::uint8_t* out, std::uint8_t* workspace) {
    HWY_DYNAMIC_DISPATCH(resizeRow)(mix, upper, lower, lowerWeight, out, workspace);
}

void halveRow(const std::uint8_t* upper, const std::uint8_t* lower, std::uint8_t* out, std::size_t samples) {
    HWY_DYNAMIC_DISPATCH(halveRow)(upper, lower, out, samples);
}

// The length of `columns` is the length of the result. A source column can be repeated or left
// out.
void pickColumns(const std::uint8_t* in, std::uint8_t* out, const std::vector<std::uint32_t>& columns,
                 std::size_t pixelBytes) {
    if (pixelBytes == 1) {
        for (const std::uint32_t column : columns)
            *out++ = in[column];
        return;
    }
    for (const std::uint32_t column : columns) {
        std::memcpy(out, in + 2 * std::size_t(column), 2);
        out += 2;
    }
}

} // namespace Common::VideoProcessor
#endif
