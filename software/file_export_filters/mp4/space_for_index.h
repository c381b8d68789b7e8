#pragma once

#include <cstdint>

namespace Mp4 {

/// An MP4 file's index comes last. Raises before the room that it needs would be used up by the next
/// `size` bytes, be it the drive's or that of the largest file allowed. Moves the open file's position.
void checkSpaceForIndex(int file, std::uint64_t position, std::uint64_t size, std::uint64_t frames);

} // namespace Mp4
