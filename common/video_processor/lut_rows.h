#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// Rows of 8-bit pixels through look-up tables, one call a row.
namespace Common::VideoProcessor {

/// What each value becomes.
using ByteTable = std::array<std::uint8_t, 256>;

/// Pixels of 1, 3 or 4 bytes, each of which has its table; a fourth byte stays as it is.
void lookUpPixels(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes,
                  const ByteTable* tables);
/// From one byte a pixel to three, by three tables.
void lookUpGray(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, const ByteTable* tables);

/// How a pixel's saturation S, between 0 and 255, changes: to added + S * factor / 255. Gray
/// stays gray.
struct SaturationChange {
    std::uint8_t added, factor;
};
/// In place, with colours of 3 or 4 bytes, in any order; a fourth one stays as it is. The hue and
/// the brightest sample stay too. All divisions are those of whole numbers.
void changeSaturation(std::uint8_t* row, std::size_t pixels, std::size_t pixelBytes, SaturationChange change);

} // namespace Common::VideoProcessor
