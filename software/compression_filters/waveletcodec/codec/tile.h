#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// Frames are encoded in tiles: squares of 64, 128 or 256 samples from a single plane.
namespace Wavelet {

inline constexpr std::size_t maxTileSize = 256;

/// The samples of a tile, or its coefficients during the transform. Vectors may access memory beyond the ends
/// of the rows, and one sample before the first row.
class TilePlane {
public:
    static constexpr std::size_t stride = maxTileSize + 32;

    std::int16_t* row(std::size_t y) { return m_samples + 32 + y * stride; }
    const std::int16_t* row(std::size_t y) const { return m_samples + 32 + y * stride; }

private:
    alignas(64) std::int16_t m_samples[maxTileSize * stride + 64];
};

/// How a tile is divided into levels. Each level halves the size that the finer level has left, down to 2 x 2
/// samples.
struct TileShape {
    std::size_t size;
    unsigned levels;

    constexpr explicit TileShape(std::size_t tileSize) : size(tileSize), levels(0) {
        while (tileSize > 2)
            tileSize /= 2, ++levels;
    }
};

/// The details in one direction, for all levels. A group consists of 2 x 2 coefficients. The four groups 4m
/// to 4m + 3 cover the same area as group m of the next coarser level.
struct Band {
    /// In the largest tiles, the finest level has 4096 groups, and each coarser level has a quarter as many
    /// as the level before it. Vectors may access memory beyond them.
    static constexpr std::size_t maxGroups = 4096 + 1024 + 256 + 64 + 16 + 4 + 1 + 8;

    /// Each group consists of four 16-bit words. The highest bit is the sign. The others are the magnitude,
    /// without the bits that the quality drops.
    alignas(64) std::array<std::uint64_t, maxGroups> groups;
    /// The number of bit planes needed for a group and all groups below it. See `weight`.
    alignas(64) std::array<std::uint8_t, maxGroups> bitPlanes;
};

/// Returns the index of the first group in a level. Level 1 is the finest.
constexpr std::size_t firstGroup(TileShape shape, unsigned level) {
    std::size_t first = 0;
    for (std::size_t size = shape.size / 4; level > 1; size /= 2, --level)
        first += size * size;
    return first;
}

struct TileCoefficients {
    enum BandName { TopRight, BottomLeft, BottomRight, bandCount };

    std::array<std::uint16_t, 4> lowest; ///< the 2 x 2 samples that remain at the end
    std::array<Band, bandCount> bands;
};

/// Returns by how many bit planes a coefficient is more important than the least important ones, which are
/// those of `BottomRight` in the finest level.
constexpr unsigned weight(unsigned band, unsigned level) {
    return band == TileCoefficients::BottomRight ? level - 1 : level;
}

/// Returns how many of the lowest bits the quality drops. Coefficients with a lower weight lose more bits.
constexpr unsigned droppedBits(unsigned quality, unsigned weight) {
    return quality > weight ? quality - weight : 0;
}

} // namespace Wavelet
