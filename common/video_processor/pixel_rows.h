#pragma once

#include "common/data/frame.h"

#include <cstddef>
#include <cstdint>

// How to write a frame operation: get the pixels of its frames with `pixelRows`, which checks their sizes,
// and process them with `forEachRow` (row_bands.h) or as a `Processor` (processor.h). Both split the frame
// into bands of rows, which the threads of the `WorkerPool` process in parallel.
//
// Loops over pixels that use SIMD belong in the `*_rows.cpp` files and in demosaic.cpp. These are compiled
// once for each SIMD instruction set, and the best one for the processor is used.

namespace Common::VideoProcessor {

/// The position of a frame's pixels in memory. `stride` is the number of bytes from one row to the next.
struct PixelRows {
    std::uint8_t* first;
    std::size_t stride;

    std::uint8_t* row(std::size_t y) const { return first + y * stride; }
};

/// Returns the rows of a frame whose pixels have `bytesPerPixel` bytes. Throws if a row of the frame's width
/// doesn't fit into its stride, or the rows don't fit into its buffer.
PixelRows pixelRows(FrameHandle frame, std::uint32_t bytesPerPixel);

} // namespace Common::VideoProcessor
