#pragma once

#include <cstdint>

/// Allocates the memory of buffers, aligned to 64 bytes and not initialized. Allocating fresh memory takes
/// far longer than filling it. So the memory of a deleted buffer is kept for a few seconds, and reused for
/// new buffers in any module. Then it is returned to the system.
namespace Common::BufferStorage {

/// Returns null if there isn't enough memory, and for sizes of 0 or more than 2^31 - 1 bytes.
std::uint8_t* allocate(std::uint64_t size) noexcept;
/// `size` must be the size that was passed to `allocate`.
void release(std::uint8_t* storage, std::uint64_t size) noexcept;
/// Returns all unused memory to the system, and waits until this is done. This is slow.
void freeUnused() noexcept;

} // namespace Common::BufferStorage
