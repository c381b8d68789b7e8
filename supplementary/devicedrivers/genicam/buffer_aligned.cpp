#include "supplementary/devicedrivers/genicam/buffer_aligned.h"

#include "common/data/buffer_storage.h"

#include <memory>

#include <unistd.h>

namespace Common {

BufferAligned::~BufferAligned() {
    BufferStorage::release(m_storage, m_storageSize);
}

std::uint8_t* BufferAligned::allocateData(std::uint64_t size) {
    const std::size_t pageSize = sysconf(_SC_PAGESIZE);
    std::size_t space = size + pageSize;
    m_storageSize = space;
    m_storage = BufferStorage::allocate(space);
    void* start = m_storage;
    return static_cast<std::uint8_t*>(std::align(pageSize, size, start, space));
}

} // namespace Common
