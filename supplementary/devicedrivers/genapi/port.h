#pragma once

#include <cstddef>
#include <cstdint>

namespace GenApi {

/// Reads and writes the memory of a camera, where the values of its features are stored. Each transport has
/// its own port: `GigePort` or `U3VPort`. Tests use `MemoryPort`, which needs no camera.
///
/// `NodeMap` calls a port on any thread, but holds its own lock while it does so.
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
