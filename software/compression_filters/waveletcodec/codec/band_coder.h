#pragma once

#include "software/compression_filters/waveletcodec/codec/bits.h"
#include "software/compression_filters/waveletcodec/codec/tile.h"

/// The coefficients of a band as a tree: each group, then in how many bit planes less the four below
/// it get along. What the quality drops ends a branch.
namespace Wavelet {

/// No band fills more bytes, the writer's reach included.
constexpr std::size_t maxBandBytes(TileShape shape) {
    return shape.size * shape.size;
}

/// Writes all below the coarsest group, whose `bitPlanes` the reader must be told; nothing when these
/// are no more than the quality.
void writeBand(const Band& band, unsigned name, TileShape shape, unsigned quality, BitWriter& writer);

/// Reads what was written for a coarsest group of so many bit planes, into groups that are all 0. False
/// when nobody writes such bits.
bool readBand(BitReader& reader, unsigned bitPlanes, unsigned name, TileShape shape, unsigned quality,
              Band& band);

} // namespace Wavelet
