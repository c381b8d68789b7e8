#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// The frame in the width, height and stride of the target type, which is of the same format and
/// depth: the frame itself when they are its own, else a new one.
///
/// Bayer frames are made of whole 2 x 2 cells, all others mixed from the nearest four pixels; in 4:2:2
/// these are luma, or pairs.
FrameHandle resize(FrameHandle frame, DataTypeHandle target, BufferAllocator allocator);

} // namespace Common::VideoProcessor
