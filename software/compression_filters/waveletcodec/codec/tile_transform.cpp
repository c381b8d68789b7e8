/*
 * Splits a square tile into means and details over several levels, and turns these back into
 * samples. For each level, transformTile filters the rows into a second plane and the columns back
 * into the tile, then gatherGroups packs the detail bands into groups of 2 x 2 coefficients and
 * counts their bit planes. The next level continues with the means in the top left quarter.
 * restoreTile goes the opposite way, from the coarsest level to the finest and with columns before
 * rows. Both directions must use the same predictions, rounding and group order.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "software/compression_filters/waveletcodec/codec/tile_transform.cpp"
#include <hwy/foreach_target.h>

#include "software/compression_filters/waveletcodec/codec/tile_transform.h"

#include <hwy/highway.h>

#include <algorithm>

HWY_BEFORE_NAMESPACE();
namespace Wavelet {
namespace HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

/// With samples of up to ten bits, all results easily fit in 16 bits.
using Samples = hn::ScalableTag<std::int16_t>;
using Block = hn::Full128<std::int16_t>;
// `Block` keeps this size on processors with wider vectors, unlike `Samples`, so the code for
// transposing and grouping can rely on it.
constexpr std::size_t blockSamples = 8;

/// Predicts the difference of a pair from the pairs around it. `lowBefore`, `low` and `lowAfter` are the
/// means of the pairs.
template <typename Tag, typename V>
HWY_INLINE V prediction(Tag tag, V lowBefore, V low, V lowAfter, V differenceAfter) {
    // Computes (2 * (lowBefore - lowAfter - differenceAfter) + low - lowAfter + 3) >> 3. The
    // samples 10, 12, 14, 16, 18, 20 have the means 11, 15, 19 and differences of -2. The middle
    // pair gets (2 * (11 - 19 + 2) - 4 + 3) >> 3 = -2, so its detail is 0. `differenceAfter` is
    // the real difference, not the detail, so samples must be restored from the last pair to the
    // first.
    const V outer = hn::Sub(hn::Sub(lowBefore, lowAfter), differenceAfter);
    const V inner = hn::Add(hn::Sub(low, lowAfter), hn::Set(tag, 3));
    return hn::ShiftRight<3>(hn::Add(hn::Add(outer, outer), inner));
}

/// Predicts the difference of the first or the last pair.
template <typename V>
HWY_INLINE V predictionAtEnd(V low, V lowAfter) {
    // One neighbor is missing here. In the example above, the first pair gets (11 - 15) >> 2 = -1,
    // which leaves a detail of -1.
    return hn::ShiftRight<2>(hn::Sub(low, lowAfter));
}

/// Converts a row of samples to the means of its pairs, followed by the details.
HWY_INLINE void transformRow(const std::int16_t* in, std::size_t pairs, std::int16_t* out) {
    const Samples tag;
    const std::size_t step = hn::Lanes(tag);
    // The extra space is for whole vectors stored for fewer pairs, and for loads that start one
    // element later.
    HWY_ALIGN std::int16_t differences[maxTileSize / 2 + 2 * hn::MaxLanes(Samples())];
    for (std::size_t k = 0; k < pairs; k += step) {
        const auto first = hn::LoadU(tag, in + 2 * k), second = hn::LoadU(tag, in + 2 * k + step);
        const auto even = hn::ConcatEven(tag, second, first), odd = hn::ConcatOdd(tag, second, first);
        // The mean is rounded down, but the difference has the same parity as the sum and so
        // preserves the lost bit. 7 and 4 give the mean 5 and the difference 3.
        hn::StoreU(hn::ShiftRight<1>(hn::Add(even, odd)), tag, out + k);
        hn::Store(hn::Sub(even, odd), tag, differences + k);
    }
    // Must round like `predictionAtEnd`, which the restoring code uses. Needs at least two pairs.
    const auto atEnd = [&](std::size_t k, std::size_t before) {
        return static_cast<std::int16_t>(differences[k] - ((out[before] - out[before + 1]) >> 2));
    };
    const std::int16_t first = atEnd(0, 0), last = atEnd(pairs - 1, pairs - 2);
    for (std::size_t k = 0; k < pairs; k += step) {
        // The first lane at k = 0 depends on the element in front of the row, and the last pair on
        // elements behind the means. Both results are meaningless and are replaced after the loop.
        const auto predicted = prediction(tag, hn::LoadU(tag, out + k - 1), hn::LoadU(tag, out + k),
                                          hn::LoadU(tag, out + k + 1), hn::LoadU(tag, differences + k + 1));
        hn::StoreU(hn::Sub(hn::Load(tag, differences + k), predicted), tag, out + pairs + k);
    }
    out[pairs] = first;
    out[2 * pairs - 1] = last;
}

/// Like `transformRow`, but for as many columns as a vector can hold.
HWY_INLINE void transformColumns(const TilePlane& in, std::size_t x, std::size_t pairs, TilePlane& out) {
    // `in` and `out` must be different planes, because details are stored in lower rows whose
    // input is still to be read.
    const Samples tag;
    using V = hn::Vec<Samples>;
    struct Pair {
        V low, difference;
    };
    const auto pair = [&](std::size_t k) HWY_ATTR {
        const V even = hn::LoadU(tag, in.row(2 * k) + x), odd = hn::LoadU(tag, in.row(2 * k + 1) + x);
        const V low = hn::ShiftRight<1>(hn::Add(even, odd));
        hn::StoreU(low, tag, out.row(k) + x);
        return Pair{low, hn::Sub(even, odd)};
    };
    const auto store = [&](std::size_t k, V details)
                           HWY_ATTR { hn::StoreU(details, tag, out.row(pairs + k) + x); };
    const Pair first = pair(0);
    Pair here = pair(1);
    store(0, hn::Sub(first.difference, predictionAtEnd(first.low, here.low)));
    V before = first.low;
    // A window of three pairs moves down, so each row is loaded once. With two pairs, the loop is
    // skipped and the ends are enough.
    for (std::size_t k = 1; k + 1 < pairs; ++k) {
        const Pair after = pair(k + 1);
        store(k, hn::Sub(here.difference, prediction(tag, before, here.low, after.low, after.difference)));
        before = here.low;
        here = after;
    }
    store(pairs - 1, hn::Sub(here.difference, predictionAtEnd(before, here.low)));
}

/// Converts details back to samples, for a vector of rows or columns at once. `low(k)` and `details(k)`
/// return the values of a pair, and `store` receives its two samples.
template <typename Tag, typename Low, typename Details, typename Store>
HWY_INLINE void restorePairs(Tag tag, std::size_t pairs, const Low& low, const Details& details,
                             const Store& store) {
    using V = hn::Vec<Tag>;
    const V one = hn::Set(tag, 1);
    const auto finish = [&](std::size_t k, V mean, V difference) HWY_ATTR {
        // Adding 1 before halving makes up for the rounding of the mean. The samples 4 and 7 have
        // the mean 5 and the difference -3: 5 + (-2 >> 1) = 4, and 4 + 3 = 7.
        const V even = hn::Add(mean, hn::ShiftRight<1>(hn::Add(difference, one)));
        store(k, even, hn::Sub(even, difference));
    };
    std::size_t k = pairs - 1;
    // Starts with the last pair, because its prediction needs nothing but means.
    V after = low(k), here = low(k - 1);
    V difference = hn::Add(details(k), predictionAtEnd(here, after));
    finish(k, after, difference);
    // At the start of each pass, `here` is the mean of pair k, while `after` and `difference`
    // belong to pair k + 1. Pair 0 is left for `predictionAtEnd`.
    while (--k > 0) {
        const V before = low(k - 1);
        difference = hn::Add(details(k), prediction(tag, before, here, after, difference));
        finish(k, here, difference);
        after = here;
        here = before;
    }
    finish(0, here, hn::Add(details(0), predictionAtEnd(here, after)));
}

HWY_INLINE void restoreColumns(const TilePlane& in, std::size_t x, std::size_t pairs, TilePlane& out) {
    const Samples tag;
    using V = hn::Vec<Samples>;
    restorePairs(
        tag, pairs, [&](std::size_t k) HWY_ATTR { return hn::LoadU(tag, in.row(k) + x); },
        [&](std::size_t k) HWY_ATTR { return hn::LoadU(tag, in.row(pairs + k) + x); },
        [&](std::size_t k, V even, V odd) HWY_ATTR {
            hn::StoreU(even, tag, out.row(2 * k) + x);
            hn::StoreU(odd, tag, out.row(2 * k + 1) + x);
        });
}

/// Converts rows of eight samples to columns.
HWY_INLINE void transposeBlock(const std::int16_t* in, std::size_t inStride, std::int16_t* out,
                               std::size_t outStride) {
    const Block words;
    const hn::Repartition<std::int32_t, Block> pairs;
    const hn::Repartition<std::int64_t, Block> fours;
    using V = hn::Vec<Block>;
    V rows[8], next[8];
    for (std::size_t i = 0; i < 8; ++i)
        rows[i] = hn::LoadU(words, in + i * inStride);
    // With rows named a to h, next[0] becomes a0 b0 a1 b1 a2 b2 a3 b3, and next[1] continues with
    // a4 b4.
    for (std::size_t i = 0; i < 8; i += 2) {
        next[i] = hn::InterleaveLower(words, rows[i], rows[i + 1]);
        next[i + 1] = hn::InterleaveUpper(words, rows[i], rows[i + 1]);
    }
    // rows[0] becomes a0 b0 c0 d0 a1 b1 c1 d1, and rows[1] to rows[3] hold the columns 2 to 7. The
    // same columns of e to h go to rows[4] to rows[7], so the last step only has to join halves.
    for (std::size_t i = 0; i < 8; i += 4)
        for (std::size_t half = 0; half < 2; ++half) {
            const auto a = hn::BitCast(pairs, next[i + half]), b = hn::BitCast(pairs, next[i + half + 2]);
            rows[i + 2 * half] = hn::BitCast(words, hn::InterleaveLower(pairs, a, b));
            rows[i + 2 * half + 1] = hn::BitCast(words, hn::InterleaveUpper(pairs, a, b));
        }
    for (std::size_t i = 0; i < 4; ++i) {
        const auto a = hn::BitCast(fours, rows[i]), b = hn::BitCast(fours, rows[i + 4]);
        hn::StoreU(hn::BitCast(words, hn::InterleaveLower(fours, a, b)), words, out + 2 * i * outStride);
        hn::StoreU(hn::BitCast(words, hn::InterleaveUpper(fours, a, b)), words,
                   out + (2 * i + 1) * outStride);
    }
}

/// Restores eight rows at once, as columns. This is necessary because the difference of each pair depends on
/// the next one.
HWY_INLINE void restoreRows(const TilePlane& in, std::size_t y, std::size_t pairs, TilePlane& out) {
    const Block tag;
    using V = hn::Vec<Block>;
    constexpr std::size_t maxPairs = maxTileSize / 2;
    HWY_ALIGN std::int16_t low[maxPairs * blockSamples], details[maxPairs * blockSamples],
        samples[2 * maxPairs * blockSamples];
    // Afterwards, the eight values at low + 8 * k are the means of pair k in the eight rows, as
    // `restorePairs` needs them. With fewer than eight pairs, the blocks include values from
    // outside the band, which `restorePairs` doesn't load.
    for (std::size_t x = 0; x < pairs; x += blockSamples) {
        transposeBlock(in.row(y) + x, TilePlane::stride, low + x * blockSamples, blockSamples);
        transposeBlock(in.row(y) + pairs + x, TilePlane::stride, details + x * blockSamples, blockSamples);
    }
    restorePairs(
        tag, pairs, [&](std::size_t k) HWY_ATTR { return hn::Load(tag, low + k * blockSamples); },
        [&](std::size_t k) HWY_ATTR { return hn::Load(tag, details + k * blockSamples); },
        [&](std::size_t k, V even, V odd) HWY_ATTR {
            hn::Store(even, tag, samples + 2 * k * blockSamples);
            hn::Store(odd, tag, samples + (2 * k + 1) * blockSamples);
        });
    // For sizes below eight, this also overwrites rows and columns next to the restored part.
    // restoreTile fills them with the bands of the next level afterwards.
    for (std::size_t x = 0; x < 2 * pairs; x += blockSamples)
        transposeBlock(samples + x * blockSamples, blockSamples, out.row(y) + x, TilePlane::stride);
}

/// Moves each bit of a number to twice its position.
constexpr std::size_t spread(std::size_t number) {
    // The gaps leave room for the bits of a second number. 5 is 101 in binary and becomes 10001,
    // which is 17. Numbers must be below 256.
    std::size_t result = 0;
    for (unsigned bit = 0; bit < 8; ++bit)
        result |= (number >> bit & 1) << 2 * bit;
    return result;
}

/// Calls work(x, y, group) for blocks of 8 x 4 coefficients. `group` is the first of their eight groups.
template <typename Work>
HWY_INLINE void forEachBlock(std::size_t bandSize, const Work& work) {
    // Interleaves the bits of x / 8 and y / 4 to a Z-shaped order: the block at x = 8, y = 4
    // starts with group 8 + 16 = 24. In this order, group i covers the same part of the tile as
    // groups 4 * i to 4 * i + 3 of the next finer level, which transformTile relies on.
    static constexpr auto groupIndices = [] {
        std::array<std::size_t, maxTileSize / 8> result{};
        for (std::size_t i = 0; i < result.size(); ++i)
            result[i] = 8 * spread(i);
        return result;
    }();
    for (std::size_t y = 0; y < bandSize; y += 4)
        for (std::size_t x = 0; x < bandSize; x += 8)
            work(x, y, groupIndices[y / 4] + 2 * groupIndices[x / 8]);
}

/// Reads one level of a band.
HWY_INLINE void gatherGroups(const std::int16_t* in, std::size_t bandSize, unsigned weight, unsigned dropped,
                             std::uint64_t* groups, std::uint8_t* bitPlanes) {
    const Block words;
    const hn::Repartition<std::int32_t, Block> pairs;
    const hn::Repartition<std::uint16_t, Block> magnitudes;
    using V = hn::Vec<Block>;
    const auto sign = hn::Set(magnitudes, 0x8000);
    // Puts the sign in bit 15, above the magnitude without its dropped bits. With two dropped
    // bits, -13 becomes 0x8003. -3 becomes plain 0, because a magnitude of 0 loses its sign.
    const auto number = [&](V coefficients, V magnitude) HWY_ATTR {
        const auto kept = hn::ShiftRightSame(hn::BitCast(magnitudes, magnitude), static_cast<int>(dropped));
        const auto isZero = hn::Eq(kept, hn::Zero(magnitudes));
        const auto signs = hn::And(hn::BitCast(magnitudes, coefficients), sign);
        return hn::Or(kept, hn::IfThenZeroElse(isZero, signs));
    };
    // Only the highest bit of the greatest magnitude matters, so combine all magnitudes with a bitwise OR.
    const auto merge = [&](V a, V b) HWY_ATTR {
        // Combines neighboring lanes. Two rounds reduce the four coefficients of each group to one
        // lane and keep the groups in order.
        return hn::Or(hn::ConcatEven(words, b, a), hn::ConcatOdd(words, b, a));
    };

    forEachBlock(bandSize, [&](std::size_t x, std::size_t y, std::size_t group) HWY_ATTR {
        const std::int16_t* block = in + y * TilePlane::stride + x;
        V four[4], magnitude[4];
        // With two samples as one 32-bit lane, interleaving makes a 64-bit group from a 2 x 2
        // square, upper row first. four[0] and four[1] hold the left half of the block, four[2]
        // and four[3] the right half, which matches the order of `forEachBlock`.
        for (std::size_t i = 0; i < 2; ++i) {
            const auto upper = hn::BitCast(pairs, hn::LoadU(words, block + 2 * i * TilePlane::stride));
            const auto lower = hn::BitCast(pairs, hn::LoadU(words, block + (2 * i + 1) * TilePlane::stride));
            four[i] = hn::BitCast(words, hn::InterleaveLower(pairs, upper, lower));
            four[i + 2] = hn::BitCast(words, hn::InterleaveUpper(pairs, upper, lower));
        }
        for (std::size_t i = 0; i < 4; ++i) {
            magnitude[i] = hn::Abs(four[i]);
            hn::StoreU(number(four[i], magnitude[i]), magnitudes,
                       reinterpret_cast<std::uint16_t*>(groups + group + 2 * i));
        }
        const V greatest = merge(merge(magnitude[0], magnitude[1]), merge(magnitude[2], magnitude[3]));

        // The exponent of a floating-point number is 126 plus the number of its binary digits.
        const hn::Repartition<float, Block> floats;
        const hn::Half<Block> half;
        const auto exponents = [&](auto values) HWY_ATTR {
            return hn::ShiftRight<23>(
                hn::BitCast(pairs, hn::ConvertTo(floats, hn::PromoteTo(pairs, values))));
        };
        const auto digits = hn::BitCast(
            magnitudes, hn::Combine(words, hn::DemoteTo(half, exponents(hn::UpperHalf(half, greatest))),
                                    hn::DemoteTo(half, exponents(hn::LowerHalf(half, greatest)))));
        // Leaves the number of digits plus `weight`. With a weight of 2, the magnitude 13 has the
        // exponent 130 and gives 130 - 124 = 6. A group of zeros has the exponent 0, and
        // saturation keeps it at 0 instead of wrapping.
        const auto filled =
            hn::SaturatedSub(digits, hn::Set(magnitudes, static_cast<std::uint16_t>(126 - weight)));
        const hn::Rebind<std::uint8_t, Block> bytes;
        hn::StoreU(hn::DemoteTo(bytes, hn::BitCast(words, filled)), bytes, bitPlanes + group);
    });
}

/// Writes one level of a band. Replaces the dropped bits by almost half of the greatest value that they could
/// have, unless the other bits of the coefficient are all 0.
HWY_INLINE void scatterGroups(const std::uint64_t* groups, std::size_t bandSize, unsigned dropped,
                              std::int16_t* out) {
    const Block words;
    const hn::Repartition<std::int32_t, Block> pairs;
    // With three dropped bits, the offset is 3, so a stored 1 becomes 8 + 3 = 11, near the middle
    // of 8 to 15. Without dropped bits, the offset is 0 and the coefficient is exact.
    const auto offset = hn::Set(words, static_cast<std::int16_t>(dropped > 0 ? (1 << (dropped - 1)) - 1 : 0));
    const auto magnitudeBits = hn::Set(words, 0x7FFF);
    forEachBlock(bandSize, [&](std::size_t x, std::size_t y, std::size_t group) HWY_ATTR {
        hn::Vec<decltype(pairs)> four[4];
        for (std::size_t i = 0; i < 4; ++i) {
            const auto number =
                hn::LoadU(words, reinterpret_cast<const std::int16_t*>(groups + group + 2 * i));
            const auto kept = hn::And(number, magnitudeBits);
            const auto magnitude = hn::Add(hn::ShiftLeftSame(kept, static_cast<int>(dropped)), offset);
            const auto sign = hn::BroadcastSignBit(number);
            // `sign` is 0 or -1. For -1, this inverts the bits and adds 1, which negates the
            // magnitude.
            const auto value = hn::Sub(hn::Xor(magnitude, sign), sign);
            // Without this, a stored 0 would come back as the offset.
            four[i] = hn::BitCast(pairs, hn::IfThenZeroElse(hn::Eq(kept, hn::Zero(words)), value));
        }
        std::int16_t* block = out + y * TilePlane::stride + x;
        for (std::size_t i = 0; i < 2; ++i) {
            const auto upper = hn::ConcatEven(pairs, four[i + 2], four[i]);
            const auto lower = hn::ConcatOdd(pairs, four[i + 2], four[i]);
            hn::StoreU(hn::BitCast(words, upper), words, block + 2 * i * TilePlane::stride);
            hn::StoreU(hn::BitCast(words, lower), words, block + (2 * i + 1) * TilePlane::stride);
        }
    });
}

template <typename Plane>
auto* bandStart(Plane& tile, unsigned band, std::size_t bandSize) {
    // The means keep the top left quarter, so the bands lie to the right of it, below it, or both.
    return tile.row(band == TileCoefficients::TopRight ? 0 : bandSize) +
           (band == TileCoefficients::BottomLeft ? 0 : bandSize);
}

void transformTile(TilePlane& tile, TileShape shape, unsigned quality, TileCoefficients& coefficients) {
    TilePlane rows;
    // `first` is where the groups of the current level begin, and `finer` is the same for the
    // level before. restoreTile gets these positions from `firstGroup`, so both must agree.
    std::size_t first = 0, finer = 0;
    for (unsigned level = 1; level <= shape.levels; ++level) {
        const std::size_t size = shape.size >> (level - 1), half = size / 2;
        for (std::size_t y = 0; y < size; ++y)
            transformRow(tile.row(y), half, rows.row(y));
        for (std::size_t x = 0; x < size; x += hn::Lanes(Samples()))
            transformColumns(rows, x, half, tile);

        // A band of 128 x 128 has 4096 groups. For bands narrower than eight, gatherGroups writes
        // more groups than this. As levels go from fine to coarse, the next level replaces the
        // surplus.
        const std::size_t count = half * half / 4;
        for (unsigned name = 0; name < TileCoefficients::bandCount; ++name) {
            Band& band = coefficients.bands[name];
            const unsigned bandWeight = weight(name, level);
            gatherGroups(bandStart(tile, name, half), half, bandWeight, droppedBits(quality, bandWeight),
                         band.groups.data() + first, band.bitPlanes.data() + first);
            // Raises each count to at least the counts of the four finer groups below it. The
            // count at the coarsest level is then the greatest of the whole band, and `codeTile`
            // uses it as such.
            if (level > 1) {
                std::uint8_t* bitPlanes = band.bitPlanes.data() + first;
                const std::uint8_t* children = band.bitPlanes.data() + finer;
                for (std::size_t i = 0; i < count; ++i)
                    bitPlanes[i] =
                        std::max(std::max(bitPlanes[i], std::max(children[4 * i], children[4 * i + 1])),
                                 std::max(children[4 * i + 2], children[4 * i + 3]));
            }
        }
        finer = first;
        first += count;
    }
    // The remaining means lie between the smallest and the greatest sample, so they aren't
    // negative and fit in as many bits as a sample.
    for (std::size_t i = 0; i < 4; ++i)
        coefficients.lowest[i] = static_cast<std::uint16_t>(tile.row(i / 2)[i % 2]);
}

void restoreTile(const TileCoefficients& coefficients, TileShape shape, unsigned quality, TilePlane& tile) {
    TilePlane columns;
    for (std::size_t i = 0; i < 4; ++i)
        tile.row(i / 2)[i % 2] = static_cast<std::int16_t>(coefficients.lowest[i]);
    for (unsigned level = shape.levels; level > 0; --level) {
        const std::size_t size = shape.size >> (level - 1), half = size / 2;
        // The order matters, because the blocks of small bands extend into the next bands.
        for (unsigned name = 0; name < TileCoefficients::bandCount; ++name)
            scatterGroups(coefficients.bands[name].groups.data() + firstGroup(shape, level), half,
                          droppedBits(quality, weight(name, level)), bandStart(tile, name, half));
        // transformTile filtered the columns last, so they come first here. Because of the
        // rounding, the other order wouldn't return the same samples.
        for (std::size_t x = 0; x < size; x += hn::Lanes(Samples()))
            restoreColumns(tile, x, half, columns);
        for (std::size_t y = 0; y < size; y += blockSamples)
            restoreRows(columns, y, half, tile);
    }
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Wavelet
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Wavelet {

HWY_EXPORT(transformTile);
HWY_EXPORT(restoreTile);

void transformTile(TilePlane& tile, TileShape shape, unsigned quality, TileCoefficients& coefficients) {
    HWY_DYNAMIC_DISPATCH(transformTile)(tile, shape, quality, coefficients);
}

void restoreTile(const TileCoefficients& coefficients, TileShape shape, unsigned quality, TilePlane& tile) {
    HWY_DYNAMIC_DISPATCH(restoreTile)(coefficients, shape, quality, tile);
}

} // namespace Wavelet
#endif
