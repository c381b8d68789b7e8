#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// A frame whose two fields follow each other as a new frame with their rows in turns. It has
/// an even number of rows, and none of the few that analogue television adds below the picture.
FrameHandle deinterlace(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// The description of the new frame.
DataTypeHandle deinterlacedDataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
