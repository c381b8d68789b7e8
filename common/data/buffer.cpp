/*
 * Manages a block of bytes that is allocated by the first `getData` and seen through a window from
 * `m_offset` to `m_size`. Copying and zeroing go through `getSize` and `getData`, so they respect
 * this window. With a size of 100 and an offset of 20, 80 bytes are visible, starting at byte 20.
 */
#include "common/data/buffer.h"

#include "common/data/buffer_storage.h"
#include "common/system/raise.h"

#include <cstring>

namespace Common {

Buffer::Buffer(std::uint64_t size) : m_originalSize(size), m_size(size) {}

Buffer::Buffer(void* data, std::uint64_t size)
    : m_data(static_cast<std::uint8_t*>(data)), m_originalSize(size), m_size(size) {}

Buffer::~Buffer() {
    BufferStorage::release(m_ownStorage, m_ownSize);
}

BufferHandle Buffer::create(std::uint64_t size) {
    return BufferHandle(new Buffer(size));
}

BufferHandle Buffer::create(const void* source, std::uint64_t size) {
    BufferHandle buffer = create(size);
    if (source && size != 0)
        std::memcpy(buffer->getData(), source, size);
    return buffer;
}

std::uint64_t Buffer::getSize() const {
    // `setSize` may move the end before the offset. The subtraction would then wrap around to a
    // huge number.
    return m_offset < m_size ? m_size - m_offset : 0;
}

std::uint64_t Buffer::reserved() {
    return 0;
}

Buffer::Description Buffer::describe() const {
    return {};
}

std::uint8_t* Buffer::getData() const {
    if (!m_data) {
        // Allocates the original size, not the current one, so that a reduced buffer can grow
        // again without moving.
        m_data = const_cast<Buffer*>(this)->allocateData(m_originalSize);
        if (!m_data && m_originalSize != 0)
            raise(
                text("Could not allocate a buffer of size ", m_originalSize, " bytes. Insufficient memory."));
    }
    return m_data + m_offset;
}

void Buffer::setSize(std::uint64_t size) {
    if (size > m_originalSize)
        raise(text("Buffer size \"", size, "\" specified exceeds the original size of the buffer\"",
                   m_originalSize, "\"."));
    m_size = size;
}

void Buffer::setOffset(std::uint64_t offset) {
    if (offset >= m_size)
        raise(text("Invalid offset. Offset must be between 0 and ", m_size - 1, "."));
    m_offset = offset;
}

BufferHandle Buffer::copy(BufferAllocator allocator) const {
    const std::uint64_t size = getSize();
    BufferHandle copied = allocator(size);
    if (size != 0)
        std::memcpy(copied->getData(), getData(), size);
    return copied;
}

std::int32_t Buffer::zeroFrom(std::uint64_t position) {
    if (position >= getSize())
        return -1;
    std::memset(getData(position), 0, getSize() - position);
    return 0;
}

std::uint8_t* Buffer::allocateData(std::uint64_t size) {
    m_ownStorage = BufferStorage::allocate(size);
    // `release` needs the size that was allocated, and `m_size` may change before then.
    m_ownSize = size;
    return m_ownStorage;
}

} // namespace Common
