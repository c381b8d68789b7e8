/*
 * Edits a vector of bytes in place. Replacing is a removal followed by an insertion at the same
 * offset, so the array can grow or shrink.
 */
#include "common/data/byte_array.h"

#include <algorithm>

namespace Common {

void ByteArray::append(const void* bytes, std::size_t size) {
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    m_bytes.insert(m_bytes.end(), first, first + size);
}

void ByteArray::remove(std::size_t offset, std::size_t count) {
    if (offset >= size())
        return;
    const auto first = m_bytes.begin() + offset;
    // With 10 bytes, an offset of 8 and a count of 5, this removes the last 2.
    m_bytes.erase(first, first + std::min(count, size() - offset));
}

void ByteArray::replace(std::size_t offset, std::size_t count, const void* bytes, std::size_t length) {
    if (!bytes)
        return;
    // An offset beyond the end is moved to the end, so the new bytes are appended.
    offset = std::min(offset, size());
    remove(offset, count);
    const auto* first = static_cast<const std::uint8_t*>(bytes);
    m_bytes.insert(m_bytes.begin() + offset, first, first + length);
}

void ByteArray::replace(std::size_t offset, std::size_t count, const ByteArray& other, std::size_t length) {
    if (!other.empty())
        replace(offset, count, other.data(), std::min(length, other.size()));
}

} // namespace Common
