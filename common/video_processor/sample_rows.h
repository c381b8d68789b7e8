#pragma once

#include <cstddef>
#include <cstdint>

/// Rows of samples, one call a row, on whatever SIMD the processor has. Words are
/// little-endian and may lie at any address.
namespace Common::VideoProcessor {

/// In place; to the right when positive. Samples of four bytes keep their sign.
void shiftRow(std::uint8_t* row, std::size_t samples, std::size_t sampleBytes, std::int32_t bits);

/// 16-bit samples, first shifted to the left, from 0..65535 to 0..255.
void scale16To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, unsigned shift);
/// Signed 32-bit samples from their full range to 0..255.
void scale32To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples);

/// 8-bit samples as 16-bit ones: the same values, or from 0..255 to 0..65535.
void widen8To16(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, bool fullRange);

/// The two halves of each group of two or four bytes change places; `out` may be `in`.
void exchangeHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes);

/// The lower or the upper half of each group of two or four bytes.
void copyHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes,
                bool upper);

/// The least and the greatest value; the other way round when there is none.
struct SampleRange {
    std::uint16_t lowest = 0xFFFF, highest = 0;
};
/// Of those samples of one or two bytes that lie within the window.
SampleRange rangeOfSamples(const std::uint8_t* in, std::size_t samples, std::size_t sampleBytes,
                           SampleRange window);

/// Samples of one or two bytes from the values between `from` to those between 0 and `fullScale`.
/// Lower ones become 0, greater ones full scale.
void stretchSamples(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, std::size_t sampleBytes,
                    SampleRange from, std::uint16_t fullScale);

/// How samples of 10 or 12 bits lie in a row of bytes.
enum class BitPacking {
    Lsb10,  ///< a stream of bits, the lowest first: four samples in five bytes
    Lsb12,  ///< two samples in three bytes
    Msb10,  ///< the same with the highest bit first
    Pair10, ///< two samples in three bytes: the outer bytes hold the upper eight bits of each
    Pair12,
};

/// To 16-bit words that hold the samples' values. `readable` bytes may be read from `in` on;
/// what is missing counts as 0.
void unpackBits(const std::uint8_t* in, std::size_t readable, std::uint8_t* out, std::size_t samples,
                BitPacking packing);

} // namespace Common::VideoProcessor
