#pragma once

#include <cstddef>
#include <cstdint>

/// Rows of a sensor's samples, each with a gain and an offset of its own, one call a row.
namespace Common::VideoProcessor {

/// How samples of 8 to 16 bits are corrected. With the gain g = gain word / 8191, a sample becomes
/// sample * g + offset word * `offsetUnit`. What lies then between 0 and full scale is brought back
/// to the sensor's dark level: (value - `dark` * g) * `stretch`. It ends cut to a whole number.
struct NucCorrection {
    /// The dark level is in offset words.
    NucCorrection(unsigned bitDepth, double darkLevel);

    std::size_t sampleBytes;
    float fullScale, offsetUnit, dark, stretch;
};

void correctRow(const std::uint8_t* in, std::uint8_t* out, std::size_t samples, const std::uint16_t* gains,
                const std::int16_t* offsets, const NucCorrection& correction);

} // namespace Common::VideoProcessor
