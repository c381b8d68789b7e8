#pragma once

#include "common/data/frame.h"

#include <cstdint>

namespace Common::VideoProcessor {

/// The description of a demosaiced frame: RGB24, RGB32 or RGB48 by its bits a pixel
/// (24, 32, 48). A type that holds colour pixels already comes back as a copy.
DataTypeHandle bayerOutputDataType(std::int32_t outputBitDepth, DataTypeHandle input,
                                   const std::int32_t* formatOverride);

/// The frame's mosaic in full colour, in a new frame. A frame of colour pixels comes back
/// as a copy. `keepBitDepth` holds for RGB48 alone: 12-bit samples keep their values instead
/// of filling 16 bits. `formatOverride` (1 to 4, or null) takes the place of the frame's own
/// Bayer order; Monochrome frames need it.
FrameHandle convertBayerToRgb(std::int32_t outputBitDepth, FrameHandle frame, bool highQuality,
                              bool keepBitDepth, const std::int32_t* formatOverride,
                              BufferAllocator allocator);

} // namespace Common::VideoProcessor
