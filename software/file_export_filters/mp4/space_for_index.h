#pragma once

#include <cstdint>

namespace Mp4 {

/// An MP4 file ends with its index. Throws if the next `size` bytes would use up the space that the index
/// needs, either on the drive or because files can't become larger. Changes the position in the open file.
void checkSpaceForIndex(int file, std::uint64_t position, std::uint64_t size, std::uint64_t frames);

} // namespace Mp4
