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

#include <malloc.h>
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

#else

using Clock = std::chrono::steady_clock;

/// Below this the C library is as fast.
constexpr std::uint64_t smallestKept = 1 << 20;
constexpr std::chrono::seconds keptFor(5);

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
    std::array<Unused*, 96> unused{};
    std::uint64_t bytes = 0;
    /// A thread frees what waits too long; it runs while there is anything.
    bool watched = false;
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
    return bufferStore.unused[(power - std::bit_width(smallestKept) + 1) * 8 + eighth];
}

/// A sixteenth of the machine's memory.
std::uint64_t limit() {
    static const std::uint64_t bytes = std::uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 16;
    return bytes;
}

/// Takes what waited too long out of the store.
Unused* takeExpired() {
    const Clock::time_point oldest = Clock::now() - keptFor;
    Unused* expired = nullptr;
    for (Unused*& first : bufferStore.unused) {
        Unused** link = &first;
        while (*link && (*link)->since > oldest)
            link = &(*link)->next;
        while (Unused* storage = *link) {
            *link = storage->next;
            bufferStore.bytes -= storage->size;
            storage->next = std::exchange(expired, storage);
        }
    }
    return expired;
}

void freeExpired() {
    for (bool watching = true; watching;) {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        std::unique_lock lock(bufferStore.mutex);
        Unused* expired = takeExpired();
        watching = bufferStore.watched = bufferStore.bytes != 0;
        lock.unlock();
        while (expired)
            std::free(std::exchange(expired, expired->next));
    }
    // The C library keeps what it freed, until it is told.
    malloc_trim(0);
}

/// False when no thread could be started.
bool watch() {
    try {
        if (!bufferStore.watched)
            std::thread(freeExpired).detach();
        bufferStore.watched = true;
    } catch (const std::exception&) {
    }
    return bufferStore.watched;
}

} // namespace

std::uint8_t* allocate(std::uint64_t size) noexcept {
    if (!canAllocate(size))
        return nullptr;
    if (size < smallestKept)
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
    if (storage && size >= smallestKept) {
        size = classSize(size);
        const std::lock_guard lock(bufferStore.mutex);
        if (bufferStore.bytes + size <= limit() && watch()) {
            Unused*& first = unusedOf(size);
            first = new (storage) Unused{first, size, Clock::now()};
            bufferStore.bytes += size;
            return;
        }
    }
    std::free(storage);
}

#endif

} // namespace Common::BufferStorage
