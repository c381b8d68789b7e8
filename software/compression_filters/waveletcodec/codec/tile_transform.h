#pragma once

#include "software/compression_filters/waveletcodec/codec/tile.h"

/// A reversible transform: what is smooth in a tile ends in few coefficients.
namespace Wavelet {

/// Uses up the tile.
void transformTile(TilePlane& tile, TileShape shape, unsigned quality, TileCoefficients& coefficients);

/// The samples may lie beyond their range, as far as the quality let them.
void restoreTile(const TileCoefficients& coefficients, TileShape shape, unsigned quality, TilePlane& tile);

} // namespace Wavelet
