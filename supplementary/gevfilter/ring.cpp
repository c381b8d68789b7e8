/*
 * Keeps datagrams as one stream of bytes in a private mapping that is used in a circle. Storing
 * adds a length of 4 bytes and then the datagram at the end of the stream. Reading takes two
 * steps: the oldest bytes are only shown, and stay until they are freed.
 */
#include "supplementary/gevfilter/ring.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include <sys/mman.h>

static_assert(std::endian::native == std::endian::little, "Clients read the lengths as they lie.");

namespace {

std::uint8_t* map(std::uint32_t size) {
    void* const storage =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (storage == MAP_FAILED)
        throw std::bad_alloc();
    // Large pages are allocated and freed faster.
    madvise(storage, size, MADV_HUGEPAGE);
    return static_cast<std::uint8_t*>(storage);
}

} // namespace

Ring::Ring(std::uint32_t capacity, const ucred& owner)
    : m_owner(owner), m_capacity(capacity), m_storage(map(capacity), {capacity}) {}

void Ring::Unmap::operator()(std::uint8_t* storage) const {
    munmap(storage, size);
}

bool Ring::prepare() {
    constexpr std::uint32_t maxSize = 2 << 20;
    const std::uint32_t size = std::min(maxSize, m_capacity - m_prepared);
    if (size == 0)
        return false;
    // This keeps the stored data. Older systems don't support it, and allocate the memory when it is written.
    madvise(&m_storage[m_prepared], size, MADV_POPULATE_WRITE);
    m_prepared += size;
    return true;
}

void Ring::store(Bytes datagram) {
    const auto length = std::uint32_t(datagram.size());
    // The comparison keeps one byte free: with 50 bytes left, a datagram of 45 bytes is stored,
    // but one of 46 is dropped.
    if (m_capacity - m_size <= sizeof length + length)
        return;
    append({reinterpret_cast<const std::uint8_t*>(&length), sizeof length});
    append(datagram);
}

void Ring::append(Bytes bytes) {
    const std::size_t end = (std::size_t(m_start) + m_size) % m_capacity;
    // With a capacity of 100 and the stream ending at 95, 12 bytes are split into 5 here and 7 at
    // the beginning.
    const std::size_t first = std::min(bytes.size(), m_capacity - end);
    std::memcpy(&m_storage[end], bytes.data(), first);
    std::memcpy(&m_storage[0], bytes.data() + first, bytes.size() - first);
    m_size += std::uint32_t(bytes.size());
}

std::array<Ring::Bytes, 2> Ring::oldest(std::uint32_t count) const {
    const std::uint32_t first = std::min(count, m_capacity - m_start);
    return {Bytes(&m_storage[m_start], first), Bytes(&m_storage[0], count - first)};
}

// `count` must not exceed `size()`, or `m_size` would wrap around.
void Ring::free(std::uint32_t count) {
    m_start = std::uint32_t((std::uint64_t(m_start) + count) % m_capacity);
    m_size -= count;
}
