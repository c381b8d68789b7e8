/*
 * Measures memory use from /proc/meminfo and returns freed memory to the system.
 * `usedMemoryPercent` answers from a cached value that all threads share, and refreshes it when it
 * is more than a tenth of a second old. `releaseUnusedMemory` marks that value as outdated, so the
 * next call sees the effect of the release.
 */
#include "application/engine/recording/memory_use.h"

#include "common/data/buffer_storage.h"
#include "common/system/run_in_background.h"
#include "common/system/stopwatch.h"

#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <fstream>
#include <iterator>
#include <limits>
#include <string>

namespace Ostrel {

namespace {

/// Values from /proc/meminfo, in KiB.
struct MemoryStatus {
    // A value that isn't found in the file stays 0.
    std::int64_t MemTotal = 0;
    std::int64_t MemAvailable = 0;
    std::int64_t SwapTotal = 0;
    std::int64_t SwapFree = 0;
};

MemoryStatus readMemoryStatus() {
    MemoryStatus status;
    const std::pair<const char*, std::int64_t*> wanted[] = {{"MemTotal:", &status.MemTotal},
                                                            {"MemAvailable:", &status.MemAvailable},
                                                            {"SwapTotal:", &status.SwapTotal},
                                                            {"SwapFree:", &status.SwapFree}};
    std::ifstream file("/proc/meminfo");
    std::string name;
    std::int64_t value;
    // Don't read the whole file, because these values are at its beginning.
    for (std::size_t found = 0; found < std::size(wanted) && file >> name >> value;) {
        for (const auto& [key, field] : wanted)
            if (name == key) {
                *field = value;
                ++found;
            }
        // Skips the rest of the line, such as the unit, so that the next read starts at a name.
        file.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
    }
    return status;
}

/// When `used` was last updated. 0: update it at the next call.
std::atomic<std::int64_t> readAt = 0;
std::atomic<double> used = 0;

double usedPercent(std::int64_t total, std::int64_t free) {
    // A total of 0, for example because the file couldn't be read, counts as 0 percent and avoids
    // a division by zero.
    return total > 0 ? 100. * (total - free) / total : 0;
}

} // namespace

PhysicalMemory physicalMemory() {
    const MemoryStatus status = readMemoryStatus();
    return {status.MemTotal * 1024, status.MemAvailable * 1024};
}

double usedMemoryPercent() {
    // Update the value at most ten times per second, because this function is called for every frame of every
    // camera.
    static const std::int64_t cacheTicks = Common::Stopwatch::queryFrequency() / 10;
    const std::int64_t now = Common::Stopwatch::queryCounter();
    if (readAt == 0 || now - readAt > cacheTicks) {
        const MemoryStatus status = readMemoryStatus();
        // With 4 of 16 GiB available and 8 GiB of swap, free swap gives max(75, 50) = 75, and full
        // swap gives max(75, 83.3) = 83.3.
        used =
            std::max(usedPercent(status.MemTotal, status.MemAvailable),
                     usedPercent(status.MemTotal + status.SwapTotal, status.MemAvailable + status.SwapFree));
        // Stored after `used`, so a thread that sees the new time also sees the new value.
        readAt = now;
    }
    return used;
}

void releaseUnusedMemory() {
    Common::BufferStorage::freeUnused();
    malloc_trim(0);
    readAt = 0;
}

void releaseUnusedMemoryLater() {
    static std::atomic<bool> isScheduled = false;
    if (isScheduled.exchange(true))
        return;
    Common::runInBackground([] {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        // Reset before the release starts, so that a call during it schedules another one for
        // frames that this run may miss.
        isScheduled = false;
        releaseUnusedMemory();
    });
}

} // namespace Ostrel
