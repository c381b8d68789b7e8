#pragma once

#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include <cstdint>

namespace Common {

class Buffer;
using BufferHandle = boost::shared_ptr<Buffer>;
/// Returns a new buffer with at least the given size. `Buffer::create` is the default allocator.
using BufferAllocator = boost::function<BufferHandle(std::uint64_t)>;

/// The bytes of a frame. Memory is allocated on the first access, aligned to 64 bytes and not initialized. It
/// never moves. The size can be reduced and increased again, but never beyond the original size. Not
/// thread-safe: the thread that creates a buffer must access and fill it before other threads can use it.
class Buffer : public Bastra::Object {
public:
    struct Description {
        std::int32_t kind = 4;
        Bastra::String text;
    };

    explicit Buffer(std::uint64_t size);
    /// Uses the caller's memory, which is neither copied nor freed. It must outlive the buffer.
    Buffer(void* data, std::uint64_t size);
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() override;

    static BufferHandle create(std::uint64_t size);
    /// Copies the first `size` bytes of `source` to the new buffer, unless `source` is null.
    static BufferHandle create(const void* source, std::uint64_t size);

    /// Returns the number of bytes after the offset.
    virtual std::uint64_t getSize() const;
    virtual std::uint64_t reserved();
    virtual Description describe() const;

    std::uint8_t* getData() const;
    std::uint8_t* getData(std::uint64_t position) const { return getData() + position; }

    void setSize(std::uint64_t size);
    std::uint64_t getOffset() const { return m_offset; }
    void setOffset(std::uint64_t offset);

    /// Returns a new buffer with a copy of the bytes after the offset.
    BufferHandle copy(BufferAllocator allocator) const;
    /// Sets the bytes from `position` to the end to 0. `position` is counted from the offset. Returns a
    /// negative value if there are no such bytes.
    std::int32_t zeroFrom(std::uint64_t position);

protected:
    /// Allocates `size` bytes, or returns null. Subclasses that override this function have to free their
    /// memory themselves.
    virtual std::uint8_t* allocateData(std::uint64_t size);

private:
    std::uint8_t* m_ownStorage = nullptr;
    std::uint64_t m_ownSize = 0;
    /// The caller's memory, if the buffer uses that. Otherwise null until the first access, and then a
    /// subclass's memory or `m_ownStorage`.
    mutable std::uint8_t* m_data = nullptr;
    const std::uint64_t m_originalSize;
    std::uint64_t m_size;
    std::uint64_t m_offset = 0;
};

/// `Buffer::create` as a `BufferAllocator`. The function itself is overloaded, so its name alone is
/// ambiguous.
inline BufferHandle defaultAllocator(std::uint64_t size) {
    return Buffer::create(size);
}

} // namespace Common
