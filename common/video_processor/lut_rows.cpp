/*
 * Applies byte tables and saturation changes to rows of pixels, one vector at a time. Highway
 * includes the code again for each set of vector instructions, and the functions at the end select
 * the best one for the processor at run time. Table lookups first convert each 256-byte table to a
 * `VectorTable`, then send whole vectors of samples through it. Saturation changes widen the bytes
 * to 16-bit words, calculate there and narrow the results again.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/lut_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/lut_rows.h"
#include "common/video_processor/vector_row-inl.h"

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

using ByteVector = hn::Vec<Bytes>;
using WordVector = hn::Vec<Words>;
using Floats = hn::ScalableTag<float>;

/// A table as vectors of 16 entries. In each half of the table, the first vector contains the entries
/// themselves, and the others contain the differences from the previous vector. So the entry for a value is
/// the combination of all vectors up to the one with this value.
class VectorTable {
public:
    explicit HWY_INLINE VectorTable(const ByteTable& table) {
        const Bytes bytes;
        for (std::size_t i = 0; i < 16; ++i) {
            // Repeats the 16 entries in every 128-bit block, because the byte lookup in `gather`
            // works within each block.
            const auto entries = hn::LoadDup128(bytes, &table[16 * i]);
            const bool isFirst = i % 8 == 0;
            const auto before = isFirst ? hn::Zero(bytes) : hn::LoadDup128(bytes, &table[16 * i - 16]);
            hn::Store(hn::Xor(entries, before), bytes, m_differences[i]);
        }
    }

    HWY_INLINE ByteVector operator()(ByteVector values) const {
        // Flipping the top bit swaps the halves of the value range, so exactly one of the two
        // calls contributes and the other returns 0. For 0xA5, the second call looks up 0x25 in
        // the upper half of the table.
        const auto upper = hn::Xor(values, hn::Set(Bytes(), 0x80));
        return hn::Xor(gather(m_differences, values), gather(m_differences + 8, upper));
    }

private:
    using Row = std::uint8_t[hn::MaxLanes(Bytes())];

    /// Returns 0 for values above 127.
    static HWY_INLINE ByteVector gather(const Row* differences, ByteVector values) {
        const Bytes bytes;
        const hn::RebindToSigned<Bytes> signedBytes;
        const auto step = hn::Set(signedBytes, 16);
        const auto indexMask = hn::Set(bytes, 0x8F);
        auto left = hn::BitCast(signedBytes, values);
        auto result = hn::Zero(bytes);
        // Each step looks up the low four bits in the next vector until the value becomes
        // negative. Then the top bit remains in the index, and the lookup returns 0. For 0x25,
        // `left` is 0x25, 0x15, 0x05 and then negative, so entry 5 of the first three vectors is
        // combined. The differences cancel out, leaving entry 0x25 of the table.
        for (std::size_t i = 0; i < 8; ++i) {
            const auto indices = hn::And(hn::BitCast(bytes, left), indexMask);
            result = hn::Xor(result, hn::TableLookupBytesOr0(hn::Load(bytes, differences[i]), indices));
            // The subtraction must saturate. Otherwise values from 0x80 would wrap around to
            // positive ones (0x80 - 0x10 = 0x70) and select entries.
            left = hn::SaturatedSub(left, step);
        }
        return result;
    }

    // Aligned because `hn::Store` and `hn::Load` require it.
    HWY_ALIGN Row m_differences[16];
};

// Reads just the first table if a pixel has one byte, otherwise three. Any `pixelBytes` other than
// 1 and 3 is treated as 4, and the fourth byte is copied unchanged.
void lookUpPixels(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes,
                  const ByteTable* tables) {
    const Bytes bytes;
    const VectorTable first(tables[0]);
    if (pixelBytes == 1) {
        // Lambdas that use vectors need HWY_ATTR, since they may not get the target's instruction
        // set from the enclosing function.
        forEachVector<1, 1>(in, out, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
            hn::StoreU(first(hn::LoadU(bytes, from)), bytes, to);
        });
        return;
    }
    const VectorTable second(tables[1]), third(tables[2]);
    ByteVector a, b, c, d;
    if (pixelBytes == 3)
        forEachVector<3, 3>(in, out, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
            hn::LoadInterleaved3(bytes, from, a, b, c);
            hn::StoreInterleaved3(first(a), second(b), third(c), bytes, to);
        });
    else
        forEachVector<4, 4>(in, out, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
            hn::LoadInterleaved4(bytes, from, a, b, c, d);
            hn::StoreInterleaved4(first(a), second(b), third(c), d, bytes, to);
        });
}

// Looks up the same gray value in three tables, so `out` needs three bytes for each pixel.
void lookUpGray(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, const ByteTable* tables) {
    const Bytes bytes;
    const VectorTable first(tables[0]), second(tables[1]), third(tables[2]);
    forEachVector<1, 3>(in, out, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
        const auto gray = hn::LoadU(bytes, from);
        hn::StoreInterleaved3(first(gray), second(gray), third(gray), bytes, to);
    });
}

/// Divides products of two bytes by 255.
HWY_INLINE WordVector dividedBy255(WordVector value) {
    // Gives the exact quotient, rounded down, without a division. 65025 becomes (65025 + 1 + 254)
    // >> 8 = 255, and 254 becomes 255 >> 8 = 0. For products of two bytes, the sum is at most
    // 65280 and fits in 16 bits.
    return hn::ShiftRight<8>(hn::Add(hn::Add(value, hn::Set(Words(), 1)), hn::ShiftRight<8>(value)));
}

/// Returns part * 255 / whole. `part` must not be greater than `whole`.
template <typename Half>
HWY_INLINE auto quotient(Half part, Half whole) {
    const Floats floats;
    const hn::RebindToSigned<Floats> integers;
    const auto scaled = hn::Mul(hn::ConvertTo(floats, hn::PromoteTo(integers, part)), hn::Set(floats, 255));
    const auto result = hn::Div(scaled, hn::ConvertTo(floats, hn::PromoteTo(integers, whole)));
    // The conversion to integers truncates: 50 of 200 gives 63.75 and thus 63.
    return hn::DemoteTo(hn::Half<Words>(), hn::ConvertTo(integers, result));
}

HWY_INLINE WordVector scaledQuotient(WordVector part, WordVector whole) {
    const Words words;
    const hn::Half<Words> half;
    // `whole` is 0 for black pixels or, if it is a range, for gray ones. Then `part` is 0 too, and
    // dividing by 1 gives 0.
    const auto divisor = hn::Max(whole, hn::Set(words, 1));
    return hn::Combine(words, quotient(hn::UpperHalf(half, part), hn::UpperHalf(half, divisor)),
                       quotient(hn::LowerHalf(half, part), hn::LowerHalf(half, divisor)));
}

struct WordColor {
    WordVector a, b, c;
};

// Keeps the largest sample and moves the other two towards or away from it. Take (200, 100, 150)
// with a factor of 128 and nothing added. The saturation 100 * 255 / 200 = 127 becomes 63, and the
// new range is 63 * 200 / 255 = 49. The smallest sample becomes 200 - 49 = 151. The middle one is
// at 127 of 255 in the old range, so it becomes 151 + 24 = 175.
HWY_INLINE WordColor withSaturation(WordColor color, SaturationChange change) {
    const Words words;
    const auto maxSample = hn::Max(hn::Max(color.a, color.b), color.c);
    const auto minSample = hn::Min(hn::Min(color.a, color.b), color.c);
    const auto range = hn::Sub(maxSample, minSample);
    const auto middle = hn::Sub(hn::Add(hn::Add(color.a, color.b), color.c), hn::Add(maxSample, minSample));

    const auto saturation = scaledQuotient(range, maxSample);
    // The sum has to stay within 0 to 255. Then its product with `maxSample` fits in 16 bits, and
    // the new range can't exceed `maxSample`.
    const auto changed =
        hn::Add(hn::Set(words, change.added),
                dividedBy255(hn::Mul(saturation, hn::Set(words, std::uint16_t(change.factor)))));
    // The saturation is 0 just for gray pixels. Their range stays 0, so `added` doesn't tint them.
    const auto kept = hn::IfThenZeroElse(hn::Eq(saturation, hn::Zero(words)), changed);
    const auto newRange = dividedBy255(hn::Mul(kept, maxSample));
    const auto newMinSample = hn::Sub(maxSample, newRange);
    // The position of the middle sample between the others determines the hue.
    const auto newMiddle = hn::Add(
        newMinSample, dividedBy255(hn::Mul(scaledQuotient(hn::Sub(middle, minSample), range), newRange)));

    // Equal samples get equal results. If the middle sample equals the largest or smallest one,
    // the comparisons treat it as such.
    const auto pick = [&](WordVector sample) HWY_ATTR {
        return hn::IfThenElse(hn::Eq(sample, maxSample), maxSample,
                              hn::IfThenElse(hn::Eq(sample, minSample), newMinSample, newMiddle));
    };
    return {pick(color.a), pick(color.b), pick(color.c)};
}

HWY_INLINE void changeSaturation(ByteVector& a, ByteVector& b, ByteVector& c, SaturationChange change) {
    const Bytes bytes;
    const Words words;
    const hn::Half<Bytes> half;
    // The products need 16 bits, so the two halves of each byte vector are processed separately.
    const auto lower = [&](ByteVector v) HWY_ATTR { return hn::PromoteTo(words, hn::LowerHalf(half, v)); };
    const auto upper = [&](ByteVector v) HWY_ATTR { return hn::PromoteTo(words, hn::UpperHalf(half, v)); };
    const WordColor low = withSaturation({lower(a), lower(b), lower(c)}, change);
    const WordColor high = withSaturation({upper(a), upper(b), upper(c)}, change);
    const hn::RebindToSigned<Words> signedWords;
    const auto joined = [&](WordVector l, WordVector h) HWY_ATTR {
        // `hn::Combine` takes the upper half first. Swapping the arguments would exchange pixels
        // within the vector.
        return hn::Combine(bytes, hn::DemoteTo(half, hn::BitCast(signedWords, h)),
                           hn::DemoteTo(half, hn::BitCast(signedWords, l)));
    };
    a = joined(low.a, high.a);
    b = joined(low.b, high.b);
    c = joined(low.c, high.c);
}

// Works in place: every vector is loaded completely before its results are stored over it. A
// fourth sample is stored as it was loaded.
void changeRowSaturation(std::uint8_t* row, std::size_t pixels, std::size_t pixelBytes,
                         SaturationChange change) {
    const Bytes bytes;
    ByteVector a, b, c, d;
    if (pixelBytes == 3)
        forEachVector<3, 3>(row, row, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
            hn::LoadInterleaved3(bytes, from, a, b, c);
            changeSaturation(a, b, c, change);
            hn::StoreInterleaved3(a, b, c, bytes, to);
        });
    else
        forEachVector<4, 4>(row, row, pixels, [&](const std::uint8_t* from, std::uint8_t* to) HWY_ATTR {
            hn::LoadInterleaved4(bytes, from, a, b, c, d);
            changeSaturation(a, b, c, change);
            hn::StoreInterleaved4(a, b, c, d, bytes, to);
        });
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

HWY_EXPORT(lookUpPixels);
HWY_EXPORT(lookUpGray);
// Inside the target's namespace, `changeSaturation` is the function for single vectors, so the one
// for rows is exported under a different name.
HWY_EXPORT(changeRowSaturation);

void lookUpPixels(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes,
                  const ByteTable* tables) {
    HWY_DYNAMIC_DISPATCH(lookUpPixels)(in, out, pixels, pixelBytes, tables);
}

void lookUpGray(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, const ByteTable* tables) {
    HWY_DYNAMIC_DISPATCH(lookUpGray)(in, out, pixels, tables);
}

void changeSaturation(std::uint8_t* row, std::size_t pixels, std::size_t pixelBytes,
                      SaturationChange change) {
    HWY_DYNAMIC_DISPATCH(changeRowSaturation)(row, pixels, pixelBytes, change);
}

} // namespace Common::VideoProcessor
#endif
