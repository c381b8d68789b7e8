#pragma once

#include <cstddef>
#include <cstdint>

/// Combines two planes of chroma into one with alternating samples. The strides are in bytes.
inline void interleaveChroma(const std::uint8_t* cb, std::ptrdiff_t cbStride, const std::uint8_t* cr,
                             std::ptrdiff_t crStride, std::uint8_t* both, std::ptrdiff_t stride, int columns,
                             int rows) {
    for (; rows > 0; --rows, cb += cbStride, cr += crStride, both += stride)
        for (int x = 0; x < columns; ++x) {
            both[2 * x] = cb[x];
            both[2 * x + 1] = cr[x];
        }
}
