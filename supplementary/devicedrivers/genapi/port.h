#pragma once

#include <cstddef>
#include <cstdint>

namespace GenApi {

/// A camera's memory, in which its features lie. A node map calls it under its own lock, from
/// any thread.
class Port {
public:
    virtual ~Port() = default;

    /// Whole or not at all: raises `NoResponseException` or `RequestRejectedException`.
    virtual void read(void* bytes, std::uint64_t address, std::size_t length) = 0;
    virtual void write(const void* bytes, std::uint64_t address, std::size_t length) = 0;
    /// Numbers of 4 bytes are big-endian here, whatever the camera's own are.
    virtual bool isBigEndian() const { return false; }
};

} // namespace GenApi
