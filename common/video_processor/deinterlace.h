#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// Returns a new frame with alternating rows from the two fields, which are stored one after the other in
/// `frame`. The new frame has an even number of rows. It lacks the few rows that analog television adds below
/// the picture.
FrameHandle deinterlace(FrameHandle frame, BufferAllocator allocator = defaultAllocator);

/// Returns the data type of the new frame.
DataTypeHandle deinterlacedDataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
