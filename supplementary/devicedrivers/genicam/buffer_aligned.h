#pragma once

#include "common/data/buffer.h"

namespace Common {

/// Begins at a memory page, so that cameras' data can be received straight into it. Its storage is
/// recycled: it is neither fresh nor cleared.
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
