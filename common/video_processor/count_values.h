#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <vector>

namespace Common::VideoProcessor {

/// Returns how often each value occurs in a frame of plain pixels. There are 2^bits counts for each color,
/// one color after the other, in their order in memory. A fourth sample of a pixel and bits above the depth
/// are ignored. `bits` can be at most 16. Samples of more than 8 bits have two bytes.
std::vector<std::uint32_t> countValues(FrameHandle frame, unsigned samplesPerPixel, unsigned bits);

} // namespace Common::VideoProcessor
