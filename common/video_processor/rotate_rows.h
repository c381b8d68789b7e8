#pragma once

#include <cstddef>
#include <cstdint>

namespace Common::VideoProcessor {

/// A picture in memory that can be read or written in any direction.
struct PixelBlock {
    std::uint8_t* first;
    std::ptrdiff_t stride; ///< from one row to the next; may be negative
};

/// Exchanges rows and columns: pixel x of row y becomes pixel y of row x. `width` and `height` are the size
/// of the result. Pixels have 1 to 4 bytes.
void transposePixels(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height,
                     std::size_t pixelBytes);

/// Reverses the order of the pixels in a row.
void reverseRow(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes);

} // namespace Common::VideoProcessor
