#pragma once

#include "common/data/frame.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// Returns the data type of a Bayer frame after its conversion: RGB24, RGB32 or RGB48, with 24, 32 or 48 bits
/// per pixel. If `input` already describes color pixels, returns a copy of it.
DataTypeHandle bayerOutputDataType(std::int32_t outputBitDepth, DataTypeHandle input,
                                   const std::int32_t* formatOverride);

/// Converts a Bayer frame to a new frame with color pixels. If the frame already has color pixels, returns a
/// copy. If `keepBitDepth` is true, 12-bit samples keep their values instead of filling 16 bits. This only
/// affects RGB48. `formatOverride` (1 to 4, or null) replaces the frame's own Bayer order. It is required for
/// Monochrome frames.
FrameHandle convertBayerToRgb(std::int32_t outputBitDepth, FrameHandle frame, bool highQuality,
                              bool keepBitDepth, const std::int32_t* formatOverride,
                              BufferAllocator allocator);

} // namespace Common::VideoProcessor
