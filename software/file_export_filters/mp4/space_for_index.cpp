/*
 * Raises an error unless the drive and the file can both take an index of the given size plus 64
 * bytes a frame, with reserves on top.
 */
#include "software/file_export_filters/mp4/space_for_index.h"

#include "common/system/file.h"
#include "common/system/raise.h"

namespace Mp4 {

namespace {

constexpr std::uint64_t bytesPerFrame = 64;
/// Other programs also write to the drive.
constexpr std::uint64_t driveReserve = 16 << 20, fileReserve = 64 << 10;

} // namespace

void checkSpaceForIndex(int file, std::uint64_t position, std::uint64_t size, std::uint64_t frames) {
    // 10,000 frames add 640,000 bytes to both checks, while position counts only towards the
    // file's limit.
    const std::uint64_t needed = size + bytesPerFrame * frames;
    if (Common::File::availableSpace(file) < driveReserve + needed)
        Common::raiseUnlogged("Drive is full.");
    if (position + fileReserve + needed > Common::File::maxFileSize(file))
        Common::raiseUnlogged("The file can't grow any more.");
}

} // namespace Mp4
