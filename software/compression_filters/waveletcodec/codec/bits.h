#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

/// Streams of bits, the lowest of each byte first.
namespace Wavelet {

static_assert(std::endian::native == std::endian::little, "Streams are read and written in whole words.");

/// Stores eight bytes at a time: its destination reaches so far beyond what is written.
class BitWriter {
public:
    static constexpr unsigned maxBits = 56;

    explicit BitWriter(std::uint8_t* destination) : m_next(destination) {}

    /// `bits` holds nothing above its `count` bits, at most `maxBits`.
    void put(std::uint64_t bits, unsigned count) {
        m_pending |= bits << m_count;
        m_count += count;
        std::memcpy(m_next, &m_pending, sizeof m_pending);
        m_next += m_count / 8;
        m_pending >>= m_count & ~7U;
        m_count &= 7;
    }

    /// All bits that another writer wrote to `source`.
    void append(const std::uint8_t* source, std::size_t count) {
        // Copies stay in registers: bytes may be written anywhere, also here.
        std::uint8_t* next = m_next;
        std::uint64_t bits, pending = m_pending;
        const unsigned shift = m_count;
        for (; count >= 64; count -= 64, source += 8, next += 8) {
            std::memcpy(&bits, source, sizeof bits);
            pending |= bits << shift;
            std::memcpy(next, &pending, sizeof pending);
            pending = bits >> 1 >> (63 - shift);
        }
        m_next = next;
        m_pending = pending;
        for (; count > 0; ++source) {
            const auto some = static_cast<unsigned>(std::min<std::size_t>(count, 8));
            put(*source & ((1U << some) - 1), some);
            count -= some;
        }
    }

    /// At least to the next whole word.
    void clearNextBytes() { put(0, 0); }

    std::size_t bitsSince(const std::uint8_t* start) const {
        return static_cast<std::size_t>(m_next - start) * 8 + m_count;
    }

private:
    std::uint8_t* m_next;
    std::uint64_t m_pending = 0;
    unsigned m_count = 0;
};

/// Behind the end of its bytes come zeros.
class BitReader {
public:
    explicit BitReader(std::span<const std::uint8_t> source) : m_source(source) {}

    /// From here on `skip` may take `BitWriter::maxBits` in all.
    void refill() {
        std::uint64_t word = 0;
        if (m_position + sizeof word <= m_source.size()) [[likely]]
            std::memcpy(&word, m_source.data() + m_position, sizeof word);
        else if (m_position < m_source.size())
            std::memcpy(&word, m_source.data() + m_position, m_source.size() - m_position);
        m_bits |= word << m_count;
        m_position += (63 - m_count) / 8;
        m_count |= 56;
    }

    std::uint64_t bits() const { return m_bits; }
    void skip(unsigned count) {
        m_bits >>= count;
        m_count -= count;
    }
    std::uint64_t take(unsigned count) {
        refill();
        const std::uint64_t result = m_bits & ((std::uint64_t{1} << count) - 1);
        skip(count);
        return result;
    }

    std::size_t taken() const { return m_position * 8 - m_count; }
    bool isPastEnd() const { return taken() > m_source.size() * 8; }

private:
    std::span<const std::uint8_t> m_source;
    std::size_t m_position = 0;
    std::uint64_t m_bits = 0;
    unsigned m_count = 0;
};

} // namespace Wavelet
