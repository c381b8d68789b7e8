#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include <sys/socket.h>

/// A ring buffer for datagrams. They are stored as one stream of bytes, in which the length of each datagram
/// precedes it.
class Ring {
public:
    using Bytes = std::span<const std::uint8_t>;

    /// Throws `std::bad_alloc` if there isn't enough memory.
    Ring(std::uint32_t capacity, const ucred& owner);

    const ucred& owner() const { return m_owner; }
    std::uint32_t capacity() const { return m_capacity; }
    std::uint32_t size() const { return m_size; }

    /// Makes the system allocate a part of the memory. Otherwise, this would delay the first packets. Returns
    /// false if all of the memory has been allocated.
    bool prepare();

    /// Drops the datagram if there isn't enough space. A full ring still has at least one free byte.
    void store(Bytes datagram);
    /// Returns the oldest bytes. They are in two parts if they continue at the beginning of the memory.
    std::array<Bytes, 2> oldest(std::uint32_t count) const;
    void free(std::uint32_t count);

    /// True while a client reads from the ring. Only one can do so at a time.
    bool isBeingRead = false;

private:
    struct Unmap {
        std::uint32_t size;
        void operator()(std::uint8_t* storage) const;
    };

    void append(Bytes bytes);

    const ucred m_owner;
    const std::uint32_t m_capacity;
    const std::unique_ptr<std::uint8_t[], Unmap> m_storage;
    std::uint32_t m_prepared = 0;
    std::uint32_t m_start = 0;
    std::uint32_t m_size = 0;
};
