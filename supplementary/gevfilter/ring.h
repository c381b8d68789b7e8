#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include <sys/socket.h>

/// Datagrams, each behind its length, as one stream of bytes.
class Ring {
public:
    using Bytes = std::span<const std::uint8_t>;

    /// Raises `std::bad_alloc`.
    Ring(std::uint32_t capacity, const ucred& owner);

    const ucred& owner() const { return m_owner; }
    std::uint32_t capacity() const { return m_capacity; }
    std::uint32_t size() const { return m_size; }

    /// Looks for some of the memory, which otherwise would hold up the first packets. False: all is there.
    bool prepare();

    /// One without room is lost. A full ring has a free byte left.
    void store(Bytes datagram);
    /// The oldest bytes: in two parts where they go over the end.
    std::array<Bytes, 2> oldest(std::uint32_t count) const;
    void free(std::uint32_t count);

    /// Its bytes belong to one read at a time.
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
