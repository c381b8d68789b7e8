#include "software/file_export_filters/mp4/room_for_index.h"

#include "common/system/raise.h"

#include <algorithm>
#include <limits>

#include <sys/resource.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace Mp4 {

namespace {

constexpr std::uint64_t bytesPerFrame = 64;
/// Others write to the drive too.
constexpr std::uint64_t driveReserve = 16 << 20, fileReserve = 64 << 10;

/// By the limit for this process, and by what the file system can count.
std::uint64_t largestFile(const QByteArray& path) {
    std::uint64_t largest = std::numeric_limits<std::int64_t>::max();
    rlimit limit;
    if (getrlimit(RLIMIT_FSIZE, &limit) == 0)
        largest = std::min<std::uint64_t>(largest, limit.rlim_cur);
    const long bits = pathconf(path, _PC_FILESIZEBITS);
    if (bits > 0 && bits < 63)
        largest = std::min(largest, (std::uint64_t(1) << bits) - 1);
    return largest;
}

} // namespace

void keepRoomForIndex(const QByteArray& path, std::uint64_t position, std::uint64_t size,
                      std::uint64_t frames) {
    const std::uint64_t needed = size + bytesPerFrame * frames;
    struct statvfs drive;
    if (statvfs(path, &drive) == 0 && std::uint64_t(drive.f_bavail) * drive.f_frsize < driveReserve + needed)
        Common::raiseUnlogged("Drive is full.");
    if (largestFile(path) < position + fileReserve + needed)
        Common::raiseUnlogged("The file can't grow any more.");
}

} // namespace Mp4
