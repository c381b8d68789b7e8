#pragma once

#include <cstddef>
#include <cstdint>

/// Functions for rows of a sensor's samples, each with its own gain and offset. Each call processes one row.
namespace Common::VideoProcessor {

/// How samples of 8 to 16 bits are corrected. With the gain g = gain word / 8191, a sample becomes sample * g
/// + offset word * `offsetUnit`. If the result is between 0 and full scale, the sensor's dark level is then
/// subtracted, and the remaining range stretched: (value - `dark` * g) * `stretch`. Finally, the value is
/// rounded down.
struct NucCorrection {
    /// `darkLevel` is in the same unit as the offset words.
    NucCorrection(unsigned bitDepth, double darkLevel);

    std::size_t sampleBytes;
    float fullScale, offsetUnit, dark, stretch;
};

void correctRow(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, const std::uint16_t* gains,
                const std::int16_t* offsets, const NucCorrection& correction);

} // namespace Common::VideoProcessor
