#pragma once

#include "common/data/frame.h"

#include <cstddef>
#include <cstdint>

namespace Common::VideoProcessor {

/// Where a frame's pixels lie: `stride` bytes from one row to the next.
struct PixelRows {
    std::uint8_t* first;
    std::size_t stride;

    std::uint8_t* row(std::size_t y) const { return first + y * stride; }
};

/// For frames of so many bytes a pixel. Raises unless every row of the frame's width and
/// height lies inside its stride and the buffer.
PixelRows pixelRows(FrameHandle frame, std::uint32_t bytesPerPixel);

} // namespace Common::VideoProcessor
