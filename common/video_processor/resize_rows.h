#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Rows of resized pictures, one call a row. Samples are little-endian and may lie at any address.
namespace Common::VideoProcessor {

/// A point between two neighbouring source pixels, or rows.
struct Neighbours {
    std::uint32_t first;
    double second; ///< the weight of the one behind `first`, below 1
};

/// How each pixel of a resized row is mixed from its source row: worked out once a picture.
class RowMix {
public:
    /// `channels` samples a pixel of 1, 2 or 4 bytes; 1-byte samples come in 1, 3 or 4 channels.
    RowMix(const std::vector<Neighbours>& columns, std::size_t sourceWidth, std::size_t channels,
           std::size_t sampleBytes);

    std::size_t sourceSamples, channels, sampleBytes;
    std::vector<Neighbours> columns;

    // For samples of one byte: the two weights of each column as words, x 2^14, and where the
    // column's four samples, or those of four columns, lie in the vector that begins with the first.
    std::vector<std::int32_t> weights;
    std::vector<std::uint8_t> byteIndices;

    /// What `resizeRow` needs to work in, with zeros at first.
    std::vector<std::uint8_t> workspace() const;
};

/// Mixes a row from the source row `upper` and, by its weight, the one below it.
void resizeRow(const RowMix& mix, const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight,
               std::uint8_t* out, std::uint8_t* workspace);

/// 8-bit samples: the rounded mean of each 2 x 2 of them.
void halveRow(const std::uint8_t* upper, const std::uint8_t* lower, std::uint8_t* out, std::size_t samples);

/// Pixels of 1 or 2 bytes, each from its column of the source row.
void pickColumns(const std::uint8_t* in, std::uint8_t* out, const std::vector<std::uint32_t>& columns,
                 std::size_t pixelBytes);

} // namespace Common::VideoProcessor
