#pragma once

#include "software/compression_filters/waveletcodec/codec/tile.h"
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

/// Between a frame's pixels and the planes of its tiles.
namespace Wavelet {

/// Colour frames have a second plane for the colour: of each pair of pixels the blue difference in its
/// left half, the red one in its right half.
constexpr unsigned planeCount(WaveletCodecType type) {
    return type == WaveletCodecType::Rgb || type == WaveletCodecType::Yuv422 ? 2 : 1;
}
inline constexpr unsigned maxPlanes = 2;

/// How much of a tile lies within the frame: a multiple of eight columns.
struct TileArea {
    std::size_t x, y, columns, rows;
};

/// What lies outside the frame becomes grey.
void readPlane(const WaveletFormat& format, const std::uint8_t* frame, const TileArea& area, unsigned plane,
               std::size_t tileSize, TilePlane& tile);

void writePixels(const WaveletFormat& format, const TilePlane (&planes)[maxPlanes], const TileArea& area,
                 std::uint8_t* frame);

} // namespace Wavelet
