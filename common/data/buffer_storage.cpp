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

/// Smaller sizes aren't reused, because the C library is just as fast.
constexpr std::uint64_t minCachedSize = 64 << 10;
constexpr std::chrono::seconds maxUnusedTime(5);

/// Describes memory that no buffer uses. Stored at the beginning of this memory.
struct Unused {
    Unused* next;
    std::uint64_t size;
    Clock::time_point since;
};

/// There is one store for the whole process, because modules pass frames to each other. It has no destructor,
/// because modules release buffers until the very end.
struct Store {
    /// Protects the other fields, except `freeingMutex`.
    std::mutex mutex;
    /// A list for each size class. The memory that was released last comes first.
    std::array<Unused*, (32 - std::bit_width(minCachedSize) + 1) * 8> unused{};
    std::uint64_t bytes = 0;
    /// Memory that would have exceeded the limit when it was released. It is never reused, only freed.
    Unused* excess = nullptr;
    /// True while a thread is running that frees memory after `maxUnusedTime`. It runs as long as there is
    /// unused memory.
    bool watched = false;
    /// Locked while memory is being returned to the system. To lock both mutexes, lock this one first.
    std::mutex freeingMutex;
};
static_assert(std::is_trivially_destructible_v<Store>);
inline constinit __attribute__((visibility("default"))) Store bufferStore;

namespace {

/// Rounds up to one of eight sizes between two powers of two, so that at most an eighth is wasted.
std::uint64_t classSize(std::uint64_t size) {
    return roundUp(size, std::bit_floor(size) / 8);
}

Unused*& unusedOf(std::uint64_t classSize) {
    const int power = std::bit_width(classSize) - 1;
    const std::uint64_t eighth = (classSize >> (power - 3)) % 8;
    return bufferStore.unused[(power - std::bit_width(minCachedSize) + 1) * 8 + eighth];
}

/// Returns how much unused memory may be kept: a sixteenth of the computer's memory.
std::uint64_t limit() {
    static const std::uint64_t bytes = std::uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 16;
    return bytes;
}

/// Removes all memory from the store that has been unused since `latest` or longer, and the memory above the
/// limit.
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

/// Frees memory and returns its pages to the system. `free` alone would leave them in the C library.
/// `malloc_trim` would return them, too, but block all threads that allocate memory in the meantime, such as
/// the cameras' threads.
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

/// Starts the thread that frees unused memory, unless it is already running. Returns false if it can't be
/// started.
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
