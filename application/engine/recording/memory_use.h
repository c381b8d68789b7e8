#pragma once

#include <cstdint>

namespace Ostrel {

/// The machine's, in bytes.
struct PhysicalMemory {
    std::int64_t total = 0;
    std::int64_t available = 0;
};
PhysicalMemory physicalMemory();

/// How much of the machine's memory is in use, in percent: the larger of physical memory alone
/// and with swap. From any thread, for every frame.
double usedMemoryPercent();

/// For memory that held frames. The allocator would keep it, and the next recording be refused. Takes its
/// time, and cameras may have to wait meanwhile.
void releaseUnusedMemory();
/// The same for frames that are about to go. Returns at once.
void releaseUnusedMemoryLater();

} // namespace Ostrel
