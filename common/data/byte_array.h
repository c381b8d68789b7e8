#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Common {

/// Bytes that are assembled or split, such as the packets of a stream.
class ByteArray {
public:
    ByteArray() = default;
    explicit ByteArray(std::size_t size, std::uint8_t fill = 0) : m_bytes(size, fill) {}
    ByteArray(const void* bytes, std::size_t size) { append(bytes, size); }

    std::size_t size() const { return m_bytes.size(); }
    bool empty() const { return m_bytes.empty(); }
    const std::uint8_t* data() const { return m_bytes.data(); }
    std::uint8_t* data() { return m_bytes.data(); }
    std::uint8_t operator[](std::size_t offset) const { return m_bytes[offset]; }
    std::uint8_t& operator[](std::size_t offset) { return m_bytes[offset]; }
    bool operator==(const ByteArray& other) const = default;

    void append(std::uint8_t byte) { m_bytes.push_back(byte); }
    void append(const void* bytes, std::size_t size);
    void append(const ByteArray& other) { append(other.data(), other.size()); }
    /// Keeps the allocated memory for later use.
    void clear() { m_bytes.clear(); }
    /// New bytes are 0.
    void resize(std::size_t size) { m_bytes.resize(size); }

    /// Removes `count` bytes at `offset`, or as many as there are. Does nothing if `offset` is beyond the
    /// end.
    void remove(std::size_t offset, std::size_t count);
    /// Replaces `count` bytes with the first `length` of the new ones. Does nothing if `bytes` is null or
    /// `other` is empty.
    void replace(std::size_t offset, std::size_t count, const void* bytes, std::size_t length);
    void replace(std::size_t offset, std::size_t count, const ByteArray& other, std::size_t length);

private:
    std::vector<std::uint8_t> m_bytes;
};

} // namespace Common
