#pragma once

#include <cstddef>
#include <cstdint>

namespace GenApi {

/// Reads and writes the memory of a camera, where the values of its features are stored. Each transport has
/// its own port: `GigePort` or `U3VPort`. Tests use `MemoryPort`, which needs no camera.
///
/// `NodeMap` calls a port on any thread, but holds its own lock while it does so. The ports of real cameras
/// must be thread-safe nevertheless, because streams and heartbeats also use them directly.
class Port {
public:
    virtual ~Port() = default;

    /// Reads all `length` bytes, or throws `NoResponseException` or `RequestRejectedException`.
    virtual void read(void* bytes, std::uint64_t address, std::size_t length) = 0;
    /// Writes all `length` bytes, or throws the same exceptions as `read`.
    virtual void write(const void* bytes, std::uint64_t address, std::size_t length) = 0;
    /// Returns true if registers of 4 bytes are always transferred in big-endian order, even if the camera's
    /// description says otherwise.
    virtual bool isBigEndian() const { return false; }
};

} // namespace GenApi
