#pragma once

#include <cstddef>
#include <cstdint>

namespace Common::VideoProcessor {

/// A picture in memory, for one who walks it in any direction.
struct PixelBlock {
    std::uint8_t* first;
    std::ptrdiff_t stride; ///< from one row to the next; may be negative
};

/// Rows become columns: pixel x of row y goes to pixel y of row x. `width` and `height` are the
/// result's. Pixels have 1 to 4 bytes.
void transposePixels(PixelBlock in, PixelBlock out, std::size_t width, std::size_t height,
                     std::size_t pixelBytes);

/// The row's last pixel becomes the first.
void reverseRow(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes);

} // namespace Common::VideoProcessor
