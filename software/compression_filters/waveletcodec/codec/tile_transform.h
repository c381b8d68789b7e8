#pragma once

#include "software/compression_filters/waveletcodec/codec/tile.h"

/// A reversible transform that needs only a few coefficients for the smooth parts of a tile.
namespace Wavelet {

/// Overwrites the tile.
void transformTile(TilePlane& tile, TileShape shape, unsigned quality, TileCoefficients& coefficients);

/// The samples may exceed their range, by as much as the quality allows.
void restoreTile(const TileCoefficients& coefficients, TileShape shape, unsigned quality, TilePlane& tile);

} // namespace Wavelet
