#pragma once

#include "software/compression_filters/waveletcodec/codec/bits.h"
#include "software/compression_filters/waveletcodec/codec/tile.h"

/// Encodes the coefficients of a band as a tree. After each group, there are numbers that say how many fewer
/// bit planes the four groups below it need. A branch ends where the quality drops everything.
namespace Wavelet {

/// Returns the maximum size of an encoded band, including the bytes beyond its end that the writer uses.
constexpr std::size_t maxBandBytes(TileShape shape) {
    return shape.size * shape.size;
}

/// Writes the coarsest group and all groups below it. The reader also needs the `bitPlanes` of the coarsest
/// group, which aren't written here. Writes nothing if they don't exceed the quality.
void writeBand(const Band& band, unsigned name, TileShape shape, unsigned quality, BitWriter& writer);

/// Reads what `writeBand` has written for a coarsest group with this number of bit planes. All groups must be
/// 0 before the call. Returns false if the bits are invalid.
bool readBand(BitReader& reader, unsigned bitPlanes, unsigned name, TileShape shape, unsigned quality,
              Band& band);

} // namespace Wavelet
