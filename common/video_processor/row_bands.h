#pragma once

#include "common/data/frame.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <source_location>

namespace Common::VideoProcessor {

/// Returns the data type of a frame. Throws if the frame or its data type is null, or if it isn't a video
/// frame.
DataTypeHandle videoType(FrameHandle frame, std::source_location where = std::source_location::current());

/// Returns how many bands a frame should be split into. Small frames aren't split, because they are done
/// before other threads wake up. `rowBytes` is the number of bytes that are written for each row. Multiply it
/// by a factor such as `matrixCost` if the operation takes longer than copying.
unsigned bandCount(std::size_t rows, std::size_t rowBytes);
inline constexpr std::size_t matrixCost = 12; ///< factor for `rowBytes` of operations with a color matrix

/// Calls `work` for each row from 0 to `rows - 1`. If there is enough to do, bands of rows are processed in
/// parallel on the `workerPool`. See `bandCount` for `rowBytes`.
void forEachRow(std::size_t rows, std::size_t rowBytes, const std::function<void(std::size_t)>& work);

} // namespace Common::VideoProcessor
