#include "common/data/buffer_storage.h"

#include <array>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <thread>
#include <type_traits>
#include <utility>

#include <sys/mman.h>
#include <unistd.h>

namespace Common::BufferStorage {
namespace {

constexpr std::uint64_t roundUp(std::uint64_t size, std::uint64_t step) {
    return (size + step - 1) / step * step;
}

std::uint8_t* allocateFresh(std::uint64_t size) {
    constexpr std::uint64_t alignment = 64;
    return static_cast<std::uint8_t*>(std::aligned_alloc(alignment, roundUp(size, alignment)));
}

bool canAllocate(std::uint64_t size) {
    return size != 0 && size <= std::numeric_limits<std::int32_t>::max();
}

} // namespace

#ifdef OSTREL_NO_RECYCLING

std::uint8_t* allocate(std::uint64_t size) noexcept {
    return canAllocate(size) ? allocateFresh(size) : nullptr;
}

void release(std::uint8_t* storage, std::uint64_t) noexcept {
    std::free(storage);
}

void freeUnused() noexcept {}

#else

using Clock = std::chrono::steady_clock;

/// Below this the C library is as fast.
constexpr std::uint64_t minCachedSize = 64 << 10;
constexpr std::chrono::seconds maxUnusedTime(5);

/// Storage without a buffer; lies at its start.
struct Unused {
    Unused* next;
    std::uint64_t size;
    Clock::time_point since;
};

/// One for the process: modules hand frames to each other. It has no destructor, because
/// modules release buffers until the very end.
struct Store {
    std::mutex mutex;
    /// By size class, the last released first. All below is guarded by the mutex.
    std::array<Unused*, (32 - std::bit_width(minCachedSize) + 1) * 8> unused{};
    std::uint64_t bytes = 0;
    /// More than may wait: nobody gets it again.
    Unused* excess = nullptr;
    /// A thread frees what waits too long; it runs while there is anything.
    bool watched = false;
    /// Taken before the other one.
    std::mutex freeingMutex;
};
static_assert(std::is_trivially_destructible_v<Store>);
inline constinit __attribute__((visibility("default"))) Store bufferStore;

namespace {

/// To one of eight sizes between powers of two, so that at most an eighth is left over.
std::uint64_t classSize(std::uint64_t size) {
    return roundUp(size, std::bit_floor(size) / 8);
}

Unused*& unusedOf(std::uint64_t classSize) {
    const int power = std::bit_width(classSize) - 1;
    const std::uint64_t eighth = (classSize >> (power - 3)) % 8;
    return bufferStore.unused[(power - std::bit_width(minCachedSize) + 1) * 8 + eighth];
}

/// A sixteenth of the machine's memory.
std::uint64_t limit() {
    static const std::uint64_t bytes = std::uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 16;
    return bytes;
}

/// Takes what has waited since then or longer out of the store, and the excess.
Unused* take(Clock::time_point latest) {
    Unused* taken = std::exchange(bufferStore.excess, nullptr);
    for (Unused*& first : bufferStore.unused) {
        Unused** link = &first;
        while (*link && (*link)->since > latest)
            link = &(*link)->next;
        while (Unused* storage = *link) {
            *link = storage->next;
            bufferStore.bytes -= storage->size;
            storage->next = std::exchange(taken, storage);
        }
    }
    return taken;
}

/// Gives the system their pages, which the C library would keep. `malloc_trim` would hold up whoever
/// allocates something meanwhile, as cameras' threads do.
void freeAll(Unused* storage) {
    static const std::uint64_t page = sysconf(_SC_PAGESIZE);
    while (storage) {
        const auto begin = reinterpret_cast<std::uintptr_t>(storage);
        const std::uint64_t first = roundUp(begin, page), end = (begin + storage->size) / page * page;
        Unused* const freed = std::exchange(storage, storage->next);
        if (first < end)
            madvise(reinterpret_cast<void*>(first), end - first, MADV_DONTNEED);
        std::free(freed);
    }
}

void freeExpiredPeriodically() {
    for (bool watching = true; watching;) {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        const std::lock_guard freeingLock(bufferStore.freeingMutex);
        std::unique_lock lock(bufferStore.mutex);
        Unused* const expired = take(Clock::now() - maxUnusedTime);
        watching = bufferStore.watched = bufferStore.bytes != 0;
        lock.unlock();
        freeAll(expired);
    }
}

/// False when no thread could be started.
bool watch() {
    try {
        if (!bufferStore.watched)
            std::thread(freeExpiredPeriodically).detach();
        bufferStore.watched = true;
    } catch (const std::exception&) {
    }
    return bufferStore.watched;
}

} // namespace

std::uint8_t* allocate(std::uint64_t size) noexcept {
    if (!canAllocate(size))
        return nullptr;
    if (size < minCachedSize)
        return allocateFresh(size);
    size = classSize(size);
    {
        const std::lock_guard lock(bufferStore.mutex);
        if (Unused*& first = unusedOf(size)) {
            bufferStore.bytes -= size;
            return reinterpret_cast<std::uint8_t*>(std::exchange(first, first->next));
        }
    }
    return allocateFresh(size);
}

void release(std::uint8_t* storage, std::uint64_t size) noexcept {
    if (storage && size >= minCachedSize) {
        size = classSize(size);
        const std::lock_guard lock(bufferStore.mutex);
        if (watch()) {
            const bool isExcess = bufferStore.bytes + size > limit();
            Unused*& first = isExcess ? bufferStore.excess : unusedOf(size);
            first = new (storage) Unused{first, size, Clock::now()};
            bufferStore.bytes += isExcess ? 0 : size;
            return;
        }
    }
    std::free(storage);
}

void freeUnused() noexcept {
    const std::lock_guard freeingLock(bufferStore.freeingMutex);
    std::unique_lock lock(bufferStore.mutex);
    Unused* const all = take(Clock::now());
    lock.unlock();
    freeAll(all);
}

#endif

} // namespace Common::BufferStorage
