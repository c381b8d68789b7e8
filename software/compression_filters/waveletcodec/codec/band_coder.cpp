/*
 * Writes and reads the tree of groups of one band, from the single coarsest group down to level 1.
 * `Levels` gives both directions the same positions and bit widths. `TreeReader` mirrors
 * `TreeWriter` step by step: the four numbers of a group, then the bit plane counts of the four
 * groups below it, then those of the four that keep any bits. Nothing in the stream marks where a
 * part begins, so a change to one class needs the matching change in the other.
 */
#include "software/compression_filters/waveletcodec/codec/band_coder.h"

#include <algorithm>

namespace Wavelet {

namespace {

/// Samples of ten bits never have longer magnitudes.
constexpr unsigned maxMagnitudeBits = 13;
// A tile of 256 samples is halved seven times until 2 x 2 samples remain. The arrays in `Levels`
// have one more element because levels count from 1.
constexpr unsigned maxLevels = 7;

/// Data about a band's levels, for writing and reading. Level 1 is the finest.
struct Levels {
    std::array<std::size_t, maxLevels + 1> first{};
    std::array<unsigned, maxLevels + 1> unusedBitPlanes{}; ///< not reached by magnitudes, or dropped
    unsigned quality;

    Levels(unsigned name, TileShape shape, unsigned quality) : quality(quality) {
        for (unsigned level = 1; level <= shape.levels; ++level) {
            first[level] = firstGroup(shape, level);
            unusedBitPlanes[level] = std::max(quality, weight(name, level));
        }
    }

    // Bit planes count from the least important coefficients, so a magnitude lacks the lowest
    // `weight` planes, or more if the quality drops more. With 7 bit planes and weight 3, quality
    // 2 leaves 7 - 3 = 4 bits, and quality 4 leaves 3. The result is 0 if only groups further down
    // need the planes.
    unsigned magnitudeBits(unsigned level, unsigned bitPlanes) const {
        return bitPlanes > unusedBitPlanes[level] ? bitPlanes - unusedBitPlanes[level] : 0;
    }
};

class TreeWriter {
public:
    TreeWriter(const Band& band, const Levels& levels, BitWriter& writer)
        : m_band(band), m_levels(levels), m_writer(writer) {}

    /// Writes a group that the quality doesn't drop, and all groups below it.
    void write(unsigned level, std::size_t group) {
        // A local copy can stay in registers.
        BitWriter writer = m_writer;
        const unsigned bitPlanes = m_band.bitPlanes[m_levels.first[level] + group];
        writeGroup(writer, level, group, bitPlanes);
        const std::uint8_t* below = m_band.bitPlanes.data() + m_levels.first[level - 1] + 4 * group;
        if (writeBitPlanesBelow(writer, bitPlanes, below)) {
            if (level == 2) {
                for (std::size_t i = 0; i < 4; ++i)
                    if (below[i] > m_levels.quality)
                        writeGroup(writer, 1, 4 * group + i, below[i]);
            } else {
                // The recursive calls continue from `m_writer`, so it must be up to date before
                // them. Afterwards the local copy is stale, hence the return without storing it
                // again.
                m_writer = writer;
                for (std::size_t i = 0; i < 4; ++i)
                    if (below[i] > m_levels.quality)
                        write(level - 1, 4 * group + i);
                return;
            }
        }
        m_writer = writer;
    }

private:
    void writeGroup(BitWriter& writer, unsigned level, std::size_t group, unsigned bitPlanes) const {
        const std::uint64_t numbers = m_band.groups[m_levels.first[level] + group];
        const unsigned bits = m_levels.magnitudeBits(level, bitPlanes);
        std::uint64_t code = 0;
        unsigned count = 0;
        for (unsigned i = 0; i < 4; ++i) {
            // A zero has no sign bit in the stream. Its sign must be 0 here, or it would spill
            // into the next number. With 3 bits, -5 becomes 101 and a 1 above it, which makes four
            // bits.
            const std::uint64_t magnitude = numbers >> 16 * i & 0x7FFF, sign = numbers >> (16 * i + 15) & 1;
            code |= (magnitude | sign << bits) << count;
            count += bits + (magnitude != 0);
        }
        writer.put(code, count);
    }

    /// Returns false if the quality drops all four groups.
    bool writeBitPlanesBelow(BitWriter& writer, unsigned bitPlanes, const std::uint8_t* below) const {
        const unsigned kept = bitPlanes - m_levels.quality;
        unsigned missing[4];
        // The count of a group includes the groups below it, so the difference can't wrap. Every
        // dropped group gets the value `kept`, however far it is below the quality.
        for (unsigned i = 0; i < 4; ++i)
            missing[i] = std::min(kept, bitPlanes - below[i]);
        const unsigned common = std::min(std::min(missing[0], missing[1]), std::min(missing[2], missing[3]));
        if (common == kept) {
            writer.put(0, common);
            return false;
        }
        // The zeros that all four groups share are written once, followed by a 1. Each group then
        // adds its remaining zeros and a 1, which is omitted if the group is dropped. With `kept`
        // 5 and `missing` 1, 3, 5, 5, the stream is 01, 1, 001, 0000, 0000.
        std::uint64_t code = std::uint64_t{1} << common;
        unsigned count = common + 1;
        for (const unsigned zeros : missing) {
            const std::uint64_t isKept = zeros < kept;
            count += zeros - common;
            code |= isKept << count;
            count += isKept;
        }
        writer.put(code, count);
        return true;
    }

    const Band& m_band;
    const Levels& m_levels;
    BitWriter& m_writer;
};

class TreeReader {
public:
    TreeReader(Band& band, const Levels& levels, BitReader& reader)
        : m_band(band), m_levels(levels), m_reader(reader) {}

    /// Reads a group with `kept` bit planes above the quality, and all groups below it. Returns false if the
    /// bits are invalid.
    bool read(unsigned level, std::size_t group, unsigned kept) {
        BitReader reader = m_reader;
        if (!readGroup(reader, level, group, kept))
            return false;
        unsigned below[4];
        if (!readBitPlanesBelow(reader, kept, below)) {
            m_reader = reader;
            return true;
        }
        // From here on, counts are relative to the quality, so 0 means a dropped group. Such a
        // group takes no bits and keeps the zeros from before the call.
        if (level == 2) {
            for (unsigned i = 0; i < 4; ++i)
                if (below[i] > 0 && !readGroup(reader, 1, 4 * group + i, below[i]))
                    return false;
            m_reader = reader;
            return true;
        }
        m_reader = reader;
        for (unsigned i = 0; i < 4; ++i)
            if (below[i] > 0 && !read(level - 1, 4 * group + i, below[i]))
                return false;
        return true;
    }

private:
    bool readGroup(BitReader& reader, unsigned level, std::size_t group, unsigned kept) const {
        const unsigned bits = m_levels.magnitudeBits(level, kept + m_levels.quality);
        // Invalid bits can lead to larger widths. Four numbers of 13 bits with their signs take 56
        // bits, which is all that one refill guarantees.
        if (bits > maxMagnitudeBits) [[unlikely]]
            return false;
        const std::uint64_t mask = (std::uint64_t{1} << bits) - 1;
        reader.refill();
        std::uint64_t code = reader.bits(), numbers = 0;
        unsigned count = 0;
        for (unsigned i = 0; i < 4; ++i) {
            const std::uint64_t magnitude = code & mask;
            code >>= bits;
            // Taking the sign without a branch: the mask is 0 for a zero magnitude, so neither
            // `code` nor `count` moves on.
            const unsigned hasSign = magnitude != 0;
            const std::uint64_t sign = code & hasSign;
            code >>= hasSign;
            count += bits + hasSign;
            numbers |= (magnitude | sign << 15) << 16 * i;
        }
        reader.skip(count);
        m_band.groups[m_levels.first[level] + group] = numbers;
        return true;
    }

    /// Returns the number of zeros before the next 1, up to `maxCount`. Also skips the 1.
    static unsigned takeZeros(BitReader& reader, unsigned maxCount) {
        // The extra 1 at `maxCount` stops the count there, even if all bits are 0. In that case
        // there is no 1 in the stream to skip.
        const auto zeros =
            static_cast<unsigned>(std::countr_zero(reader.bits() | std::uint64_t{1} << maxCount));
        reader.skip(zeros + (zeros < maxCount));
        return zeros;
    }

    static bool readBitPlanesBelow(BitReader& reader, unsigned kept, unsigned (&below)[4]) {
        reader.refill();
        kept -= takeZeros(reader, kept);
        if (kept == 0)
            return false;
        for (unsigned i = 0; i < 4; ++i) {
            // Up to 20 planes can pass the check in `readGroup`: 13 plus a weight of 7. The shared
            // count and two groups then take at most 41 bits, but all four groups could take 81,
            // more than one refill provides.
            if (i == 2)
                reader.refill();
            below[i] = kept - takeZeros(reader, kept);
        }
        return true;
    }

    Band& m_band;
    const Levels& m_levels;
    BitReader& m_reader;
};

} // namespace

void writeBand(const Band& band, unsigned name, TileShape shape, unsigned quality, BitWriter& writer) {
    const Levels levels(name, shape, quality);
    if (band.bitPlanes[levels.first[shape.levels]] > quality)
        TreeWriter(band, levels, writer).write(shape.levels, 0);
}

bool readBand(BitReader& reader, unsigned bitPlanes, unsigned name, TileShape shape, unsigned quality,
              Band& band) {
    const Levels levels(name, shape, quality);
    // This is the same condition as in `writeBand`, so a dropped band takes no bits and is valid.
    // Bits beyond the end of the stream read as 0, and `BitReader::isPastEnd` reveals them.
    return bitPlanes <= quality ||
           TreeReader(band, levels, reader).read(shape.levels, 0, bitPlanes - quality);
}

} // namespace Wavelet
