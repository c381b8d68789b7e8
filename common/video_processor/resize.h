#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// Returns the frame with the width, height and stride of `target`, which must have the same format and
/// depth. If the frame already has this size, returns it unchanged. Otherwise, returns a new frame.
///
/// Bayer frames are assembled from complete 2 x 2 cells. In all others, each pixel is mixed from the nearest
/// four pixels. In 4:2:2 frames, this is done separately for luma and for the pairs with the chroma.
FrameHandle resize(FrameHandle frame, DataTypeHandle target, BufferAllocator allocator);

} // namespace Common::VideoProcessor
