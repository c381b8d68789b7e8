/*
 * Corrects rows of sensor samples with a gain and an offset for each sample, using SIMD.
 * `foreach_target.h` includes this file again for each instruction set, so the code up to
 * `HWY_AFTER_NAMESPACE` can be compiled several times, but the last part only once. There,
 * `correctRow` dispatches to the variant for the running processor. That one chooses the sample
 * size, `correctSamples` splits the row into vectors, and `correctVector` passes both halves of
 * each to `corrected`, which calculates in floats.
 */
#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "common/video_processor/nuc_rows.cpp"
#include <hwy/foreach_target.h>

#include "common/video_processor/nuc_rows.h"
#include "common/video_processor/vector_row-inl.h"

#include <cmath>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {
namespace {

using Floats = hn::ScalableTag<float>;
using Integers = hn::RebindToSigned<Floats>;

/// Corrects as many samples as a vector has floats.
template <typename Samples>
HWY_INLINE auto corrected(Samples samples, hn::Vec<hn::Half<Words>> gains,
                          hn::Vec<hn::Half<SignedWords>> offsets, const NucCorrection& correction) {
    const Floats floats;
    const Integers integers;
    const auto number = [&](auto words)
                            HWY_ATTR { return hn::ConvertTo(floats, hn::PromoteTo(integers, words)); };
    const auto zero = hn::Zero(floats), full = hn::Set(floats, correction.fullScale);
    // For 8191, the result is exactly 1.
    const auto gain = hn::Mul(number(gains), hn::Set(floats, 1.0F / 8191));
    const auto value =
        hn::MulAdd(number(samples), gain, hn::Mul(number(offsets), hn::Set(floats, correction.offsetUnit)));
    // The gain was applied to the whole sample, including its dark level, so the dark level is
    // multiplied by the gain before it is subtracted.
    const auto restored = hn::Mul(hn::NegMulAdd(gain, hn::Set(floats, correction.dark), value),
                                  hn::Set(floats, correction.stretch));
    // Values at full scale must stay there. With 8 bits and a dark level of 8192, `dark` is 16 and
    // `stretch` is 1.0625, so at a gain of 1 the value 255 would otherwise become 239 * 1.0625 =
    // 253.9.
    const auto inRange = hn::IfThenElse(hn::Ge(value, full), full, restored);
    const auto result = hn::IfThenElse(hn::Le(value, zero), zero, hn::Min(hn::Max(inRange, zero), full));
    // The conversion to integers cuts off the fraction, which rounds down because the result isn't
    // negative.
    return hn::DemoteTo(hn::Half<Words>(), hn::ConvertTo(integers, result));
}

/// Corrects as many samples as a vector has words.
template <typename Sample>
HWY_INLINE void correctVector(const std::uint8_t* in, std::uint8_t* out, const std::uint16_t* gains,
                              const std::int16_t* offsets, const NucCorrection& correction) {
    const Words words;
    const SignedWords signedWords;
    const hn::Half<Words> half;
    const hn::Half<SignedWords> signedHalf;
    const hn::Rebind<std::uint8_t, Words> someBytes;
    hn::Vec<Words> samples;
    // Bytes are widened to words, so that one call handles the same number of samples for both
    // sizes.
    if constexpr (sizeof(Sample) == 1)
        samples = hn::PromoteTo(words, hn::LoadU(someBytes, in));
    else
        samples = hn::BitCast(words, hn::LoadU(Bytes(), in));
    const auto gain = hn::LoadU(words, gains);
    const auto offset = hn::LoadU(signedWords, offsets);
    // A float is twice as wide as a word, so each half of the words fills a whole vector of
    // floats.
    const auto lower = corrected(hn::LowerHalf(half, samples), hn::LowerHalf(half, gain),
                                 hn::LowerHalf(signedHalf, offset), correction);
    const auto upper = corrected(hn::UpperHalf(half, samples), hn::UpperHalf(half, gain),
                                 hn::UpperHalf(signedHalf, offset), correction);
    const auto result = hn::Combine(words, upper, lower);
    if constexpr (sizeof(Sample) == 1)
        hn::StoreU(hn::DemoteTo(someBytes, hn::BitCast(signedWords, result)), someBytes, out);
    else
        hn::StoreU(hn::BitCast(Bytes(), result), Bytes(), out);
}

template <typename Sample>
void correctSamples(const std::uint8_t* in, std::uint8_t* out, std::size_t samples,
                    const std::uint16_t* gains, const std::int16_t* offsets,
                    const NucCorrection& correction) {
    const std::size_t step = hn::Lanes(Words());
    std::size_t i = 0;
    for (; i + step <= samples; i += step)
        correctVector<Sample>(in + i * sizeof(Sample), out + i * sizeof(Sample), gains + i, offsets + i,
                              correction);
    const std::size_t rest = samples - i;
    if (rest == 0)
        return;
    // The rest goes through padded copies, so that no access passes the end of the row. With 8
    // words in a vector, 19 samples need two full vectors and one with 3 samples. `MaxLanes` is a
    // limit known at compile time, as the array sizes require.
    constexpr std::size_t maxLanes = hn::MaxLanes(Words());
    std::uint8_t lastIn[maxLanes * sizeof(Sample)] = {}, lastOut[maxLanes * sizeof(Sample)];
    std::uint16_t lastGains[maxLanes] = {};
    std::int16_t lastOffsets[maxLanes] = {};
    std::memcpy(lastIn, in + i * sizeof(Sample), rest * sizeof(Sample));
    std::memcpy(lastGains, gains + i, 2 * rest);
    std::memcpy(lastOffsets, offsets + i, 2 * rest);
    correctVector<Sample>(lastIn, lastOut, lastGains, lastOffsets, correction);
    std::memcpy(out + i * sizeof(Sample), lastOut, rest * sizeof(Sample));
}

void correctRow(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, const std::uint16_t* gains,
                const std::int16_t* offsets, const NucCorrection& correction) {
    const auto correct =
        correction.sampleBytes == 1 ? correctSamples<std::uint8_t> : correctSamples<std::uint16_t>;
    correct(in, out, samples, gains, offsets, correction);
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Common::VideoProcessor {

HWY_EXPORT(correctRow);

NucCorrection::NucCorrection(unsigned bitDepth, double darkLevel)
    : sampleBytes(bitDepth > 8 ? 2 : 1),
      fullScale(static_cast<float>((1U << bitDepth) - 1)),
      offsetUnit(static_cast<float>(std::ldexp(1, int(bitDepth) - 17))),
      dark(static_cast<float>(darkLevel) * offsetUnit),
      stretch(static_cast<float>(1 + std::ldexp(darkLevel, -17))) {}

void correctRow(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, const std::uint16_t* gains,
                const std::int16_t* offsets, const NucCorrection& correction) {
    HWY_DYNAMIC_DISPATCH(correctRow)(in, out, samples, gains, offsets, correction);
}

} // namespace Common::VideoProcessor
#endif
