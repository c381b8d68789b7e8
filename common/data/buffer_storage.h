#pragma once

#include <cstdint>

/// The storage of buffers: 64-byte aligned, not cleared. Fresh storage costs far more than
/// filling it, so what one buffer leaves waits a few seconds for the next, in any module. Then the system has
/// it back.
namespace Common::BufferStorage {

/// Null when there is no memory, for 0 bytes and for more than 2^31 - 1.
std::uint8_t* allocate(std::uint64_t size) noexcept;
/// With the size that it was allocated for.
void release(std::uint8_t* storage, std::uint64_t size) noexcept;
/// The system has back all that waits when this returns, which takes its time.
void freeUnused() noexcept;

} // namespace Common::BufferStorage
