#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// Functions that apply lookup tables to rows of 8-bit pixels. Each call processes one row.
namespace Common::VideoProcessor {

/// The new value for each value.
using ByteTable = std::array<std::uint8_t, 256>;

/// Converts pixels of 1, 3 or 4 bytes, with a separate table for each byte. A fourth byte stays unchanged.
void lookUpPixels(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, std::size_t pixelBytes,
                  const ByteTable* tables);
/// Converts one byte per pixel to three, with a separate table for each of them.
void lookUpGray(const std::uint8_t* in, std::uint8_t* out, std::size_t pixels, const ByteTable* tables);

/// Changes the saturation S of a pixel, which is between 0 and 255, to added + S * factor / 255. Gray pixels
/// stay gray.
struct SaturationChange {
    std::uint8_t added, factor;
};
/// Modifies the row in place. Colors have 3 or 4 bytes, in any order. A fourth byte, the hue and the
/// brightest sample don't change. All divisions are integer divisions.
void changeSaturation(std::uint8_t* row, std::size_t pixels, std::size_t pixelBytes, SaturationChange change);

} // namespace Common::VideoProcessor
