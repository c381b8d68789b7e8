// Included once for every SIMD target, between HWY's own headers and the kernels.
#if defined(OSTREL_VECTOR_ROW_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef OSTREL_VECTOR_ROW_INL_H
#undef OSTREL_VECTOR_ROW_INL_H
#else
#define OSTREL_VECTOR_ROW_INL_H
#endif

#include <hwy/highway.h>

#include <cstddef>
#include <cstdint>
#include <cstring>

HWY_BEFORE_NAMESPACE();
namespace Common::VideoProcessor {
namespace HWY_NAMESPACE {

namespace hn = hwy::HWY_NAMESPACE;

using Bytes = hn::ScalableTag<std::uint8_t>;
using Words = hn::ScalableTag<std::uint16_t>;
using SignedWords = hn::ScalableTag<std::int16_t>;

/// Calls body(in, out) for each vector of `Bytes` pixels in a row. For the last pixels, uses buffers with the
/// size of a vector, so that nothing beyond the row is read or written.
template <std::size_t inBytes, std::size_t outBytes, typename Body>
HWY_INLINE void forEachVector(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels,
                              const Body& body) {
    const std::size_t step = hn::Lanes(Bytes());
    for (; pixels >= step; pixels -= step, in += step * inBytes, out += step * outBytes)
        body(in, out);
    if (pixels == 0)
        return;
    std::uint8_t lastIn[hn::MaxLanes(Bytes()) * inBytes] = {};
    std::uint8_t lastOut[hn::MaxLanes(Bytes()) * outBytes];
    std::memcpy(lastIn, in, pixels * inBytes);
    body(lastIn, lastOut);
    std::memcpy(out, lastOut, pixels * outBytes);
}

} // namespace HWY_NAMESPACE
} // namespace Common::VideoProcessor
HWY_AFTER_NAMESPACE();

#endif
