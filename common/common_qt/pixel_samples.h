#pragma once

#include "common/data/data_type.h"

#include <array>
#include <cstdint>
#include <string>

namespace CommonQt {

/// Where the samples of a plain frame's pixel lie, in the order in which people read them: red,
/// green, blue, then the fourth.
struct PixelSamples {
    unsigned count;
    unsigned bits; ///< of each
    /// Else each sample has bytes of its own.
    bool isOneWord = false;
    /// Which one in memory.
    std::array<std::uint8_t, 4> order{0, 1, 2, 3};

    unsigned pixelBytes() const;
    std::uint64_t read(const std::uint8_t* pixel, unsigned sample) const;

    /// How many a sample has in this base, 2 to 16.
    unsigned digits(unsigned base) const;
    /// All samples of a pixel, each with that many digits: "001,002,003".
    void write(const std::uint8_t* pixel, unsigned base, unsigned digits, std::string& text) const;
};

unsigned digitCount(std::uint64_t value, unsigned base);

/// Raises for formats that have no pixels of their own.
PixelSamples pixelSamples(const Common::DataType& type);

} // namespace CommonQt
