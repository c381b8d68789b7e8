#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// What a frame is coded in: squares of 64, 128 or 256 samples of one plane.
namespace Wavelet {

inline constexpr std::size_t maxTileSize = 256;

/// A tile's samples, and its coefficients while it is transformed. Vectors may reach beyond the
/// rows' ends, and one sample before the first row.
class TilePlane {
public:
    static constexpr std::size_t stride = maxTileSize + 32;

    std::int16_t* row(std::size_t y) { return m_samples + 32 + y * stride; }
    const std::int16_t* row(std::size_t y) const { return m_samples + 32 + y * stride; }

private:
    alignas(64) std::int16_t m_samples[maxTileSize * stride + 64];
};

/// The sizes by which a tile is taken apart: each level halves what the finer one left, down to
/// 2 x 2 samples.
struct TileShape {
    std::size_t size;
    unsigned levels;

    constexpr explicit TileShape(std::size_t tileSize) : size(tileSize), levels(0) {
        while (tileSize > 2)
            tileSize /= 2, ++levels;
    }
};

/// The details of one direction, of all levels: 2 x 2 coefficients are a group, and the four groups
/// 4m to 4m + 3 lie where the next coarser level has its group m.
struct Band {
    /// Of the finest level's 4096 groups and a quarter as many for each coarser one; vectors may
    /// reach beyond them.
    static constexpr std::size_t maxGroups = 4096 + 1024 + 256 + 64 + 16 + 4 + 1 + 8;

    /// Four 16-bit words each: the highest bit is the sign, the others the magnitude without the
    /// bits that the quality drops.
    alignas(64) std::array<std::uint64_t, maxGroups> groups;
    /// How many bit planes a group and all those below it fill; see `weight`.
    alignas(64) std::array<std::uint8_t, maxGroups> bitPlanes;
};

/// Where the groups of a level begin; level 1 is the finest.
constexpr std::size_t firstGroup(TileShape shape, unsigned level) {
    std::size_t first = 0;
    for (std::size_t size = shape.size / 4; level > 1; size /= 2, --level)
        first += size * size;
    return first;
}

struct TileCoefficients {
    enum BandName { TopRight, BottomLeft, BottomRight, bandCount };

    std::array<std::uint16_t, 4> lowest; ///< the 2 x 2 samples that are left at the end
    std::array<Band, bandCount> bands;
};

/// A coarse coefficient tells more than a fine one: by so many bit planes.
constexpr unsigned weight(unsigned band, unsigned level) {
    return band == TileCoefficients::BottomRight ? level - 1 : level;
}

/// The quality drops lower bits where they weigh least.
constexpr unsigned droppedBits(unsigned quality, unsigned weight) {
    return quality > weight ? quality - weight : 0;
}

} // namespace Wavelet
