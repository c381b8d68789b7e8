/*
 * Compresses frames in tiles and restores them. `compress` transforms and codes the planes of the
 * tiles in parallel, each band into its own buffer, then joins the results in order into one
 * stream of bits and adds a trailer. If this isn't smaller than the frame, it stores the pixels
 * unchanged, and `restore` recognizes that by the length. Otherwise, `restore` reads the bits on
 * one thread while others turn the tiles already read into pixels. The buffers in `Impl` are
 * reused from frame to frame, so calls on the same codec must not overlap.
 */
#include "software/compression_filters/waveletcodec/codec/wavelet_codec.h"

#include "common/system/raise.h"
#include "common/video_processor/worker_pool.h"
#include "software/compression_filters/waveletcodec/codec/band_coder.h"
#include "software/compression_filters/waveletcodec/codec/bayer_split.h"
#include "software/compression_filters/waveletcodec/codec/tile_pixels.h"
#include "software/compression_filters/waveletcodec/codec/tile_transform.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace Wavelet {

namespace {

// Four bits can hold values up to 15, so `restoreTiles` has to compare what it reads with
// `worstQuality`.
constexpr unsigned qualityBits = 4, worstQuality = 7, defaultQuality = 4;

/// Stored after the encoded tiles.
#pragma pack(push, 1)
struct WaveletFrameTrailer {
    // Tells `restore` that the data ends with a trailer. Data without it is read with the default
    // values of the other fields.
    static constexpr std::uint32_t magicNumber = 0x603F1AC4;

    std::uint32_t magic = magicNumber;
    std::uint32_t version = 2;
    BayerLayout layout = BayerLayout::None;
    std::uint8_t firstByte = 0; ///< of the original frame
    /// 1 if a band of the frame needs more bit planes than a prefix of the usual length can express. All
    /// prefixes are one bit longer in this case.
    std::uint8_t longerPrefix = 0;
    std::uint8_t reserved[31] = {};
};
#pragma pack(pop)
// The bits in front of the trailer fill a multiple of four bytes, so the odd size of the trailer
// makes the whole length odd.
static_assert(sizeof(WaveletFrameTrailer) == 45);

/// An encoded plane of a tile, until all of them are joined.
struct CodedTile {
    std::array<std::uint16_t, 4> lowest;
    struct {
        // The count of the coarsest group, which is the greatest in the band.
        std::uint8_t bitPlanes;
        std::size_t bits;
    } bands[TileCoefficients::bandCount];
};

TileShape shapeFor(std::size_t width) {
    // Prefers a size that divides the width, so that no tile reaches over the right edge: 1920
    // gives 128. A width of 720 gives 64, with the last tile partly outside.
    return TileShape(width % 256 == 0 ? 256 : width % 128 == 0 ? 128 : 64);
}

} // namespace

struct WaveletCodec::Impl {
    explicit Impl(const WaveletFormat& format);

    TileArea area(std::size_t tile) const;
    std::uint8_t* codedBand(std::size_t tilePlane, unsigned band) const;
    std::uint8_t* splitFrame();

    void codeTile(const std::uint8_t* frame, std::size_t tilePlane, unsigned quality);
    std::size_t joinedBits(unsigned quality, unsigned prefix) const;
    void join(BitWriter& writer, unsigned quality, unsigned prefix) const;

    bool readTile(BitReader& reader, unsigned quality, unsigned prefix, TileCoefficients* tile) const;
    bool restoreTiles(BitReader& reader, unsigned prefix, std::uint8_t* frame);

    const WaveletFormat format;
    const TileShape shape;
    const unsigned planes, depth;
    const std::size_t tilesAcross, tiles;

    // Created for the first frame that needs them.
    std::vector<CodedTile> coded;
    // Has a part of fixed size for each band, so threads can write at the same time.
    std::unique_ptr<std::uint8_t[]> codedBits;
    std::unique_ptr<TileCoefficients[]> coefficients;
    // The result of `splitBayer` or the input of `joinBayer`.
    std::unique_ptr<std::uint8_t[]> split;
};

// Members are initialized in the order of their declaration, so `shape` must stay before
// `tilesAcross`, and that before `tiles`. Both divisions round up: 720 x 480 pixels with tiles of
// 64 make 12 * 8 = 96 tiles.
WaveletCodec::Impl::Impl(const WaveletFormat& format)
    : format(format),
      shape(shapeFor(format.width)),
      planes(planeCount(format.type)),
      depth(format.type == WaveletCodecType::Samples10 ? 10 : 8),
      tilesAcross((format.width + shape.size - 1) / shape.size),
      tiles(tilesAcross * ((format.height + shape.size - 1) / shape.size)) {}

TileArea WaveletCodec::Impl::area(std::size_t tile) const {
    // Tiles are numbered row by row. At a width of 720 with tiles of 64, tile 11 starts at x = 704
    // and has 16 columns.
    const std::size_t x = tile % tilesAcross * shape.size, y = tile / tilesAcross * shape.size;
    return {x, y, std::min(shape.size, format.width - x), std::min(shape.size, format.height - y)};
}

std::uint8_t* WaveletCodec::Impl::codedBand(std::size_t tilePlane, unsigned band) const {
    return &codedBits[(tilePlane * TileCoefficients::bandCount + band) * maxBandBytes(shape)];
}

std::uint8_t* WaveletCodec::Impl::splitFrame() {
    if (!split)
        split = std::make_unique_for_overwrite<std::uint8_t[]>(format.frameSize());
    return split.get();
}

void WaveletCodec::Impl::codeTile(const std::uint8_t* frame, std::size_t tilePlane, unsigned quality) {
    TilePlane samples;
    TileCoefficients transformed;
    // `tilePlane` counts the planes of all tiles. With two planes, 7 is plane 1 of tile 3.
    readPlane(format, frame, area(tilePlane / planes), tilePlane % planes, shape.size, samples);
    transformTile(samples, shape, quality, transformed);

    CodedTile& tile = coded[tilePlane];
    tile.lowest = transformed.lowest;
    for (unsigned name = 0; name < TileCoefficients::bandCount; ++name) {
        const Band& band = transformed.bands[name];
        BitWriter writer(codedBand(tilePlane, name));
        writeBand(band, name, shape, quality, writer);
        tile.bands[name] = {band.bitPlanes[firstGroup(shape, shape.levels)],
                            writer.bitsSince(codedBand(tilePlane, name))};
    }
}

std::size_t WaveletCodec::Impl::joinedBits(unsigned quality, unsigned prefix) const {
    // Must match what `join` writes, because `compress` relies on this size before writing. With a
    // prefix of 13 and quality 4, a band with 10 bit planes needs 13 - 10 + 1 = 4 bits before its
    // code. A band with 4 or fewer needs 9 bits in total.
    std::size_t sum = qualityBits + coded.size() * 4 * depth;
    for (const CodedTile& tile : coded)
        for (const auto& [bitPlanes, bits] : tile.bands)
            sum += bitPlanes > quality ? prefix - bitPlanes + 1 + bits : prefix - quality;
    return sum;
}

void WaveletCodec::Impl::join(BitWriter& writer, unsigned quality, unsigned prefix) const {
    writer.put(quality, qualityBits);
    for (std::size_t tilePlane = 0; tilePlane < coded.size(); ++tilePlane) {
        for (const std::uint16_t sample : coded[tilePlane].lowest)
            writer.put(sample, depth);
        for (unsigned name = 0; name < TileCoefficients::bandCount; ++name) {
            const auto& [bitPlanes, bits] = coded[tilePlane].bands[name];
            if (bitPlanes > quality) {
                // Zeros followed by a 1. `readTile` counts down from `prefix` by one for each
                // zero.
                writer.put(std::uint64_t{1} << (prefix - bitPlanes), prefix - bitPlanes + 1);
                writer.append(codedBand(tilePlane, name), bits);
            } else {
                // No 1 ends these zeros, because the reader stops by itself when it reaches the
                // quality.
                writer.put(0, prefix - quality);
            }
        }
    }
    writer.clearNextBytes();
}

bool WaveletCodec::Impl::readTile(BitReader& reader, unsigned quality, unsigned prefix,
                                  TileCoefficients* tile) const {
    const std::size_t groups = firstGroup(shape, shape.levels) + 1;
    for (unsigned plane = 0; plane < planes; ++plane) {
        for (std::uint16_t& sample : tile[plane].lowest)
            sample = static_cast<std::uint16_t>(reader.take(depth));
        for (unsigned name = 0; name < TileCoefficients::bandCount; ++name) {
            Band& band = tile[plane].bands[name];
            // The slots are reused for later tiles, so coefficients of an earlier one could
            // remain.
            std::fill_n(band.groups.begin(), groups, 0);
            unsigned bitPlanes = prefix;
            // With a prefix of 13, three zeros and a 1 give 10. The comparison comes first, so no
            // bit is taken once the quality is reached.
            while (bitPlanes > quality && reader.take(1) == 0)
                --bitPlanes;
            if (!readBand(reader, bitPlanes, name, shape, quality, band))
                return false;
        }
    }
    return !reader.isPastEnd();
}

/// Bits can only be read in order. So one thread reads the next tiles while the other threads restore the
/// tiles before them.
bool WaveletCodec::Impl::restoreTiles(BitReader& reader, unsigned prefix, std::uint8_t* frame) {
    constexpr std::size_t tilesAtOnce = 64;
    if (!coefficients)
        coefficients =
            std::make_unique_for_overwrite<TileCoefficients[]>(std::min(2 * tilesAtOnce, tiles) * planes);
    // Slots are used in a circle with room for two batches, one being read and one being restored.
    // Tile 130 takes the slot of tile 2, which was restored a round earlier.
    const auto slot = [&](std::size_t tile) { return &coefficients[tile % (2 * tilesAtOnce) * planes]; };
    const auto quality = static_cast<unsigned>(reader.take(qualityBits));
    if (quality > worstQuality)
        return false;

    const auto restore = [&](std::size_t tile) {
        TilePlane samples[maxPlanes];
        for (unsigned plane = 0; plane < planes; ++plane)
            restoreTile(slot(tile)[plane], shape, quality, samples[plane]);
        writePixels(format, samples, area(tile), frame);
    };
    // Part 0 alone uses this inside a round. The other parts restore tiles from the round before,
    // which were read without errors.
    bool isSound = true;
    // With 150 tiles, the rounds read 64, 64, 22 and 0 tiles and restore 0, 64, 64 and 22. If
    // reading fails, the tiles restored so far stay in `frame`.
    for (std::size_t restored = 0, read = 0; restored < tiles && isSound;) {
        const std::size_t readEnd = std::min(read + tilesAtOnce, tiles);
        const auto waiting = static_cast<unsigned>(read - restored);
        Common::VideoProcessor::workerPool.run(1 + waiting, [&](unsigned part) {
            if (part > 0)
                return restore(restored + part - 1);
            for (std::size_t tile = read; tile < readEnd && isSound; ++tile)
                isSound = readTile(reader, quality, prefix, slot(tile));
        });
        restored = read;
        read = readEnd;
    }
    return isSound;
}

WaveletCodec::WaveletCodec(const WaveletFormat& format) {
    constexpr std::uint32_t maxSide = 65536;
    // The sides are checked first, so the size isn't calculated for sides above the limit.
    // `TileArea` depends on the width being a multiple of eight.
    if (format.width == 0 || format.width % 8 != 0 || format.width > maxSide || format.height == 0 ||
        format.height > maxSide || format.frameSize() > std::numeric_limits<std::int32_t>::max())
        Common::raise(
            Common::text("Frames of ", format.width, " x ", format.height, " pixels can't be compressed."));
    m_impl = std::make_unique<Impl>(format);
}

// Destroying `m_impl` needs the complete type `Impl`, which is defined in this file.
WaveletCodec::~WaveletCodec() = default;

std::size_t WaveletCodec::compress(const std::uint8_t* frame, std::uint8_t* destination,
                                   std::uint32_t quality, BayerLayout layout) {
    Impl& codec = *m_impl;
    // A quality out of range isn't an error, but selects the default.
    if (quality > worstQuality)
        quality = defaultQuality;
    WaveletFrameTrailer trailer;
    trailer.firstByte = frame[0];
    const std::uint8_t* source = frame;
    // Other formats ignore the layout. Their trailer keeps `None`, so `restore` doesn't join
    // anything.
    if (layout != BayerLayout::None && codec.format.type == WaveletCodecType::Samples8) {
        trailer.layout = layout;
        splitBayer(frame, codec.format.width, codec.format.height, layout, codec.splitFrame());
        source = codec.splitFrame();
    }

    const std::size_t tilePlanes = codec.tiles * codec.planes;
    if (!codec.codedBits) {
        codec.coded.resize(tilePlanes);
        codec.codedBits = std::make_unique_for_overwrite<std::uint8_t[]>(
            tilePlanes * TileCoefficients::bandCount * maxBandBytes(codec.shape));
    }
    Common::VideoProcessor::workerPool.run(static_cast<unsigned>(tilePlanes), [&](unsigned tilePlane) {
        codec.codeTile(source, tilePlane, quality);
    });

    // The greatest count of bit planes that a prefix of the usual length can express. A single
    // band above it makes all prefixes longer, and the trailer passes this on to `restore`.
    unsigned prefix = codec.depth + codec.shape.levels;
    for (const CodedTile& tile : codec.coded)
        for (const auto& band : tile.bands)
            if (band.bitPlanes > prefix)
                trailer.longerPrefix = 1;
    prefix += trailer.longerPrefix;

    // Rounds up to a multiple of four bytes, so 100 bits take 16 bytes.
    const std::size_t size = (codec.joinedBits(quality, prefix) + 31) / 32 * 4;
    const std::size_t frameSize = codec.format.frameSize();
    // The result is therefore never longer than the frame. The copy comes from `frame` and not
    // from `source`, because there is no trailer to store the layout.
    if (size + sizeof trailer > frameSize) {
        std::memcpy(destination, frame, frameSize);
        return frameSize;
    }
    BitWriter writer(destination);
    codec.join(writer, quality, prefix);
    std::memcpy(destination + size, &trailer, sizeof trailer);
    return size + sizeof trailer;
}

bool WaveletCodec::restore(std::span<const std::uint8_t> stored, std::uint8_t* frame) {
    Impl& codec = *m_impl;
    // Frames stored without compression have an even length. Encoded frames have an odd one, because of their
    // trailer.
    if (stored.size() == codec.format.frameSize()) {
        std::memcpy(frame, stored.data(), stored.size());
        return true;
    }
    WaveletFrameTrailer trailer;
    bool hasTrailer = false;
    if (stored.size() > sizeof trailer) {
        std::memcpy(&trailer, &stored[stored.size() - sizeof trailer], sizeof trailer);
        hasTrailer = trailer.magic == WaveletFrameTrailer::magicNumber;
    }
    // Without the magic number, the last bytes belong to the encoded tiles. They stay in `stored`,
    // and the defaults replace what was copied from them.
    if (hasTrailer)
        stored = stored.first(stored.size() - sizeof trailer);
    else
        trailer = {};
    if (trailer.longerPrefix > 1)
        return false;

    const bool isSplit =
        trailer.layout != BayerLayout::None && codec.format.type == WaveletCodecType::Samples8;
    BitReader reader(stored);
    // The prefix must be the one that `compress` used. The bits taken must also fill the data up
    // to the last four bytes, so surplus data counts as an error. By then, the tiles have already
    // been written.
    if (!codec.restoreTiles(reader, codec.depth + codec.shape.levels + trailer.longerPrefix,
                            isSplit ? codec.splitFrame() : frame) ||
        (reader.taken() + 31) / 32 * 4 != stored.size())
        return false;
    if (isSplit)
        joinBayer(codec.splitFrame(), codec.format.width, codec.format.height, trailer.layout, frame);
    // Comes last, because the steps before write this byte too. It is exact even if the quality
    // loses details.
    if (hasTrailer)
        frame[0] = trailer.firstByte;
    return true;
}

} // namespace Wavelet
