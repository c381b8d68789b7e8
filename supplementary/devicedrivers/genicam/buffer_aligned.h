#pragma once

#include "common/data/buffer.h"

namespace Common {

/// A buffer that begins at the start of a memory page, so that data can be received from a camera directly
/// into it. Its memory isn't cleared, and may contain data from a previous buffer.
class BufferAligned : public Buffer {
public:
    explicit BufferAligned(std::uint32_t size) : Buffer(size) {}
    ~BufferAligned() override;

protected:
    std::uint8_t* allocateData(std::uint64_t size) override;

private:
    std::uint8_t* m_storage = nullptr;
    std::uint64_t m_storageSize = 0;
};

} // namespace Common
