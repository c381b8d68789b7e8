#pragma once

#include <cstddef>
#include <cstdint>

/// Functions for rows of samples. Each call processes one row, with the vector instructions of this
/// processor. Words are little-endian and can have any address.
namespace Common::VideoProcessor {

/// Shifts the samples in place, to the right if `bits` is positive. Samples of four bytes keep their sign.
void shiftRow(std::uint8_t* row, std::size_t samples, std::size_t sampleBytes, std::int32_t bits);

/// Shifts 16-bit samples to the left, and then scales them from 0..65535 to 0..255.
void scale16To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, unsigned shift);
/// Scales signed 32-bit samples from their full range to 0..255.
void scale32To8(const std::uint8_t* in, std::uint8_t* out, std::size_t samples);

/// Converts 8-bit samples to 16 bits. If `fullRange` is true, scales them from 0..255 to 0..65535.
void widen8To16(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, bool fullRange);

/// Swaps the two halves of each group of two or four bytes. `out` may be the same as `in`.
void exchangeHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes);

/// Copies the lower or the upper half of each group of two or four bytes.
void copyHalves(const std::uint8_t* in, std::uint8_t* out, std::size_t groups, std::size_t groupBytes,
                bool upper);

/// The lowest and the highest value. If there are no values, `lowest` is greater than `highest`.
struct SampleRange {
    std::uint16_t lowest = 0xFFFF, highest = 0;
};
/// Returns the range of the samples within `window`. Samples have one or two bytes.
SampleRange rangeOfSamples(const std::uint8_t* in, std::size_t samples, std::size_t sampleBytes,
                           SampleRange window);

/// Stretches samples of one or two bytes from the range `from` to 0..`fullScale`. Lower values become 0,
/// higher ones `fullScale`.
void stretchSamples(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, std::size_t sampleBytes,
                    SampleRange from, std::uint16_t fullScale);

/// How samples of 10 or 12 bits are packed into the bytes of a row.
enum class BitPacking {
    Lsb10,  ///< a stream of bits, lowest bit first: four samples in five bytes
    Lsb12,  ///< like `Lsb10`: two samples in three bytes
    Msb10,  ///< like `Lsb10`, but highest bit first
    Pair10, ///< two samples in three bytes; the outer bytes are the upper eight bits of each
    Pair12,
};

/// Converts packed samples to 16-bit words with the same values. `readable` is the number of bytes that can
/// be read from `in`. Missing bytes count as 0.
void unpackBits(const std::uint8_t* in, std::size_t readable, std::uint8_t* out, std::size_t samples,
                BitPacking packing);

} // namespace Common::VideoProcessor
