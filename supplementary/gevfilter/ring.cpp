#include "supplementary/gevfilter/ring.h"

#include <algorithm>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "Clients read the lengths as they lie.");

Ring::Ring(std::uint32_t capacity, pid_t owner)
    // Written once: memory that is only now looked for would hold up the first packets.
    : m_owner(owner), m_capacity(capacity), m_storage(std::make_unique<std::uint8_t[]>(capacity)) {}

void Ring::store(Bytes datagram) {
    const auto length = std::uint32_t(datagram.size());
    if (m_capacity - m_size <= sizeof length + length)
        return;
    append({reinterpret_cast<const std::uint8_t*>(&length), sizeof length});
    append(datagram);
}

void Ring::append(Bytes bytes) {
    const std::size_t end = (std::size_t(m_start) + m_size) % m_capacity;
    const std::size_t first = std::min(bytes.size(), m_capacity - end);
    std::memcpy(&m_storage[end], bytes.data(), first);
    std::memcpy(&m_storage[0], bytes.data() + first, bytes.size() - first);
    m_size += std::uint32_t(bytes.size());
}

std::array<Ring::Bytes, 2> Ring::oldest(std::uint32_t count) const {
    const std::uint32_t first = std::min(count, m_capacity - m_start);
    return {Bytes(&m_storage[m_start], first), Bytes(&m_storage[0], count - first)};
}

void Ring::free(std::uint32_t count) {
    m_start = std::uint32_t((std::uint64_t(m_start) + count) % m_capacity);
    m_size -= count;
}
