#include "software/file_export_filters/mp4/room_for_index.h"

#include "common/system/raise.h"

#include <sys/resource.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace Mp4 {

namespace {

constexpr std::uint64_t bytesPerFrame = 64;
/// Others write to the drive too.
constexpr std::uint64_t driveReserve = 16 << 20, fileReserve = 64 << 10;

bool canGrowTo(int file, std::uint64_t size) {
    rlimit limit;
    if (getrlimit(RLIMIT_FSIZE, &limit) == 0 && size > limit.rlim_cur)
        return false;
    // No file system lets anybody go where its largest file ends. What it tells of that is wrong for many.
    return lseek(file, off_t(size), SEEK_SET) >= 0;
}

} // namespace

void keepRoomForIndex(int file, std::uint64_t position, std::uint64_t size, std::uint64_t frames) {
    const std::uint64_t needed = size + bytesPerFrame * frames;
    struct statvfs drive;
    if (fstatvfs(file, &drive) == 0 && std::uint64_t(drive.f_bavail) * drive.f_frsize < driveReserve + needed)
        Common::raiseUnlogged("Drive is full.");
    if (!canGrowTo(file, position + fileReserve + needed))
        Common::raiseUnlogged("The file can't grow any more.");
}

} // namespace Mp4
