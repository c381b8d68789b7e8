#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// Returns a new frame with the samples of a packed frame (`PackType`). If the frame isn't packed, returns it
/// unchanged. Throws if the packing, depth or size isn't supported.
FrameHandle unpack(FrameHandle frame);

/// Returns the data type of the unpacked frame.
DataTypeHandle unpackedDataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
