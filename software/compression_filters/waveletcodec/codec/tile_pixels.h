#pragma once

#include "software/compression_filters/waveletcodec/codec/tile.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

/// Conversions between a frame's pixels and the planes of its tiles.
namespace Wavelet {

/// Color frames have a second plane for the color. For each pair of pixels, it contains the blue difference
/// in the left half of the tile's columns and the red difference in the right half. Only the columns inside
/// the frame count for this.
constexpr unsigned planeCount(WaveletCodecType type) {
    return type == WaveletCodecType::Rgb || type == WaveletCodecType::Yuv422 ? 2 : 1;
}
inline constexpr unsigned maxPlanes = 2;

/// The part of a tile inside the frame. The number of columns is a multiple of eight.
struct TileArea {
    std::size_t x, y, columns, rows;
};

/// Samples outside the frame are set to 128, even if samples have ten bits.
void readPlane(const WaveletFormat& format, const std::uint8_t* frame, const TileArea& area, unsigned plane,
               std::size_t tileSize, TilePlane& tile);

void writePixels(const WaveletFormat& format, const TilePlane (&planes)[maxPlanes], const TileArea& area,
                 std::uint8_t* frame);

} // namespace Wavelet
