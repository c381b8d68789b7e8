#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// Functions for rows of resized pictures. Each call processes one row. Samples are little-endian and can
/// have any address.
namespace Common::VideoProcessor {

/// A position between two neighboring pixels or rows of the source.
struct Neighbours {
    std::uint32_t first;
    double second; ///< weight of the one after `first`, less than 1
};

/// How the pixels of a resized row are mixed from the source row. Calculated once per picture.
class RowMix {
public:
    /// Pixels have `channels` samples of 1, 2 or 4 bytes. For 1-byte samples, there can be 1, 3 or 4
    /// channels.
    RowMix(const std::vector<Neighbours>& columns, std::size_t sourceWidth, std::size_t channels,
           std::size_t sampleBytes);

    std::size_t sourceSamples, channels, sampleBytes;
    std::vector<Neighbours> columns;

    // Only for 1-byte samples: the two weights of each column as words, multiplied by 2^14, and the positions
    // of the samples for a column, or for four columns, in the vector that begins with the first of them.
    std::vector<std::int32_t> weights;
    std::vector<std::uint8_t> byteIndices;

    /// Returns the memory that `resizeRow` needs, filled with zeros.
    std::vector<std::uint8_t> workspace() const;
};

/// Mixes a row from the source rows `upper` and `lower`. `lowerWeight` is the weight of the latter.
void resizeRow(const RowMix& mix, const std::uint8_t* upper, const std::uint8_t* lower, double lowerWeight,
               std::uint8_t* out, std::uint8_t* workspace);

/// Calculates the rounded mean of each 2 x 2 block of 8-bit samples.
void halveRow(const std::uint8_t* upper, const std::uint8_t* lower, std::uint8_t* out, std::size_t samples);

/// Copies pixels of 1 or 2 bytes. `columns` contains the source column for each of them.
void pickColumns(const std::uint8_t* in, std::uint8_t* out, const std::vector<std::uint32_t>& columns,
                 std::size_t pixelBytes);

} // namespace Common::VideoProcessor
