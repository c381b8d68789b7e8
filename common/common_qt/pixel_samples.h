#pragma once

#include "common/data/data_type.h"

#include <array>
#include <cstdint>
#include <string>

namespace CommonQt {

/// Describes where the samples of an unpacked frame's pixel are, in the order in which people read them: red,
/// green, blue, and then the fourth.
struct PixelSamples {
    unsigned count;
    unsigned bits; ///< of each sample
    /// True if all samples are in one 32-bit number. Otherwise each sample has its own bytes.
    bool isOneWord = false;
    /// Position of each sample in memory.
    std::array<std::uint8_t, 4> order{0, 1, 2, 3};

    unsigned pixelBytes() const;
    std::uint64_t read(const std::uint8_t* pixel, unsigned sample) const;

    /// Returns the number of digits of a sample in this base, from 2 to 16.
    unsigned digits(unsigned base) const;
    /// Sets `text` to all samples of a pixel, with at least this number of digits each, such as
    /// "001,002,003".
    void write(const std::uint8_t* pixel, unsigned base, unsigned digits, std::string& text) const;
};

unsigned digitCount(std::uint64_t value, unsigned base);

/// Throws for formats that don't store samples for each pixel.
PixelSamples pixelSamples(const Common::DataType& type);

} // namespace CommonQt
