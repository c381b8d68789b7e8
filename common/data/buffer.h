#pragma once

#include "common/bastra/object.h"
#include "common/bastra/string.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>

#include <cstdint>

namespace Common {

class Buffer;
using BufferHandle = boost::shared_ptr<Buffer>;
/// Gives a new buffer of at least so many bytes; `Buffer::create` is the default one.
using BufferAllocator = boost::function<BufferHandle(std::uint64_t)>;

/// The bytes of a frame. Storage comes with the first access, 64-byte aligned and not
/// cleared, and never moves; the size can shrink and grow back, never beyond the first one.
/// No lock: whoever makes a buffer touches and fills it before handing it on.
class Buffer : public Bastra::Object {
public:
    struct Description {
        std::int32_t kind = 4;
        Bastra::String text;
    };

    explicit Buffer(std::uint64_t size);
    /// Over the caller's bytes, which it neither copies nor frees: they outlive it.
    Buffer(void* data, std::uint64_t size);
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;
    ~Buffer() override;

    static BufferHandle create(std::uint64_t size);
    /// With a copy of the source's first bytes, unless it is null.
    static BufferHandle create(const void* source, std::uint64_t size);

    /// The visible bytes: behind the offset.
    virtual std::uint64_t getSize() const;
    virtual std::uint64_t reserved();
    virtual Description describe() const;

    std::uint8_t* getData() const;
    std::uint8_t* getData(std::uint64_t position) const { return getData() + position; }

    void setSize(std::uint64_t size);
    std::uint64_t getOffset() const { return m_offset; }
    void setOffset(std::uint64_t offset);

    /// The visible bytes in a new buffer.
    BufferHandle copy(BufferAllocator allocator) const;
    /// Clears the visible bytes from `position` on; negative when there are none.
    std::int32_t zeroFrom(std::uint64_t position);

protected:
    /// Storage of so many bytes, or null. A subclass that overrides it releases its own.
    virtual std::uint8_t* allocateData(std::uint64_t size);

private:
    std::uint8_t* m_ownStorage = nullptr;
    std::uint64_t m_ownSize = 0;
    /// Null until the first access; the caller's bytes, a subclass's storage or our own.
    mutable std::uint8_t* m_data = nullptr;
    const std::uint64_t m_originalSize;
    std::uint64_t m_size;
    std::uint64_t m_offset = 0;
};

/// `Buffer::create`, for whoever needs a `BufferAllocator` (its overloads name no one function).
inline BufferHandle defaultAllocator(std::uint64_t size) {
    return Buffer::create(size);
}

} // namespace Common
