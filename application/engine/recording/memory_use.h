#pragma once

#include <cstdint>

namespace Ostrel {

/// The computer's physical memory, in bytes.
struct PhysicalMemory {
    std::int64_t total = 0;
    std::int64_t available = 0;
};
PhysicalMemory physicalMemory();

/// Returns how much of the computer's memory is in use, in percent. This is calculated with and without swap
/// space, and the larger value is returned. Thread-safe, and fast enough to be called for every frame.
double usedMemoryPercent();

/// Returns unused memory to the system. Call this after releasing the frames of a recording: the allocator
/// would keep their memory, and the next recording would fail because of the memory limit. This is slow, and
/// cameras may have to wait in the meantime.
void releaseUnusedMemory();
/// Calls `releaseUnusedMemory` a second later, in the background. Call this when frames are about to be
/// released.
void releaseUnusedMemoryLater();

} // namespace Ostrel
