#pragma once

#include "common/data/frame.h"

#include <cstdint>
#include <vector>

namespace Common::VideoProcessor {

/// How often each value occurs in a frame of plain pixels: 2^bits counts for each colour, colour
/// after colour as they lie in memory. A fourth sample of a pixel is left out, bits above the
/// depth are ignored. `bits` is at most 16, a sample takes two bytes from 9 on.
std::vector<std::uint32_t> countValues(FrameHandle frame, unsigned samplesPerPixel, unsigned bits);

} // namespace Common::VideoProcessor
