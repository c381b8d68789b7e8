#pragma once

#include "common/data/frame.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <source_location>

namespace Common::VideoProcessor {

/// The description of a frame that an operation was given; raises when there is none.
DataTypeHandle videoType(FrameHandle frame, std::source_location where = std::source_location::current());

/// How many bands are worth their while. An operation on a small frame is done before its
/// helpers wake; one that computes more than a copy does counts its bytes several times.
unsigned bandCount(std::size_t rows, std::size_t rowBytes);
inline constexpr std::size_t matrixCost = 12; ///< for a colour matrix

/// Calls work(0) to work(rows - 1), in bands side by side when there is enough to write.
void forEachRow(std::size_t rows, std::size_t rowBytes, const std::function<void(std::size_t)>& work);

} // namespace Common::VideoProcessor
