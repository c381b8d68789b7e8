#pragma once

#include "common/data/frame.h"

namespace Common::VideoProcessor {

/// A packed frame (`PackType`) as a new frame of plain samples; a frame that is not packed
/// comes back itself. Raises for a packing, depth or size that it can't read.
FrameHandle unpack(FrameHandle frame);

/// The description of the unpacked frame.
DataTypeHandle unpackedDataType(DataTypeHandle type);

} // namespace Common::VideoProcessor
