#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

/// Streams of bits. The lowest bit of each byte comes first.
namespace Wavelet {

static_assert(std::endian::native == std::endian::little, "Streams are read and written in whole words.");

/// Always stores eight bytes at a time, so the destination needs space for eight bytes more than are written.
class BitWriter {
public:
    static constexpr unsigned maxBits = 56;

    explicit BitWriter(std::uint8_t* destination) : m_next(destination) {}

    /// Writes `count` bits, which can be at most `maxBits`. All higher bits of `bits` must be 0.
    void put(std::uint64_t bits, unsigned count) {
        m_pending |= bits << m_count;
        m_count += count;
        std::memcpy(m_next, &m_pending, sizeof m_pending);
        m_next += m_count / 8;
        m_pending >>= m_count & ~7U;
        m_count &= 7;
    }

    /// Appends `count` bits that another writer has written to `source`.
    void append(const std::uint8_t* source, std::size_t count) {
        // Local copies can stay in registers. The compiler must assume that writing bytes may change any
        // member.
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

    /// Sets the next bytes to 0, at least up to the next complete word.
    void clearNextBytes() { put(0, 0); }

    std::size_t bitsSince(const std::uint8_t* start) const {
        return static_cast<std::size_t>(m_next - start) * 8 + m_count;
    }

private:
    std::uint8_t* m_next;
    std::uint64_t m_pending = 0;
    unsigned m_count = 0;
};

/// Reads a stream of bits. After its end, all bits are 0.
class BitReader {
public:
    explicit BitReader(std::span<const std::uint8_t> source) : m_source(source) {}

    /// After this call, `skip` can take up to `BitWriter::maxBits` bits in total.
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
