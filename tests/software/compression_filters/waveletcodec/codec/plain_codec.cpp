/*
 * Codes frames as a bit stream and restores them, with one `int` per sample and one `bool` per
 * bit. `codePlainly` cuts a frame into square tiles and fills `luma` and, for colour, `chroma`;
 * `code` turns these into averages and differences, which `TileCode` writes as trees.
 * `restorePlainly` walks the same tiles and undoes the steps in reverse. The stream has no sizes
 * or markers, so both sides must visit tiles, bands and groups in the same order, with the same
 * format and `longerPrefix`. Of the parameters, only the quality is in the stream.
 */
#include "tests/software/compression_filters/waveletcodec/codec/plain_codec.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

namespace Wavelet {

namespace {

using Row = std::vector<int>;
using Tile = std::vector<Row>;

// Puts averages of pairs in the first half, and their differences less a prediction from
// neighbouring averages in the second. The size must be even and at least 4, because `delta(n -
// 2)` needs two averages.
Row forward(const Row& x) {
    const int n = int(x.size()) / 2;
    Row out(x.size()), d(n);
    const auto delta = [&](int k) { return out[k] - out[k + 1]; };
    for (int k = 0; k < n; ++k) {
        // The average loses the lowest bit of the sum, but the difference has the same parity and
        // brings it back: 7 and 4 give 5 and 3, and `inverse` computes 5 + (4 >> 1) = 7, then 7 -
        // 3 = 4.
        out[k] = (x[2 * k] + x[2 * k + 1]) >> 1;
        d[k] = x[2 * k] - x[2 * k + 1];
    }
    Row h(n);
    h[0] = d[0] - (delta(0) >> 2);
    for (int k = 1; k < n - 1; ++k)
        h[k] = d[k] - ((2 * delta(k - 1) + 3 * delta(k) - 2 * d[k + 1] + 3) >> 3);
    h[n - 1] = d[n - 1] - (delta(n - 2) >> 2);
    std::copy(h.begin(), h.end(), out.begin() + n);
    return out;
}

Row inverse(const Row& in) {
    const int n = int(in.size()) / 2;
    const auto delta = [&](int k) { return in[k] - in[k + 1]; };
    Row d(in.begin() + n, in.end()), x(in.size());
    d[n - 1] += delta(n - 2) >> 2;
    // Runs backwards, because the prediction for `k` uses `d[k + 1]`, which must be restored
    // first. `forward` keeps its results in `h` for the same reason.
    for (int k = n - 2; k >= 1; --k)
        d[k] += (2 * delta(k - 1) + 3 * delta(k) - 2 * d[k + 1] + 3) >> 3;
    d[0] += delta(0) >> 2;
    for (int k = 0; k < n; ++k) {
        x[2 * k] = in[k] + ((d[k] + 1) >> 1);
        x[2 * k + 1] = x[2 * k] - d[k];
    }
    return x;
}

// Changes only the top left square of `size`, where the previous level left its averages.
void changeRows(Tile& tile, int size, Row (*change)(const Row&)) {
    for (int y = 0; y < size; ++y) {
        const Row row = change(Row(tile[y].begin(), tile[y].begin() + size));
        std::copy(row.begin(), row.end(), tile[y].begin());
    }
}

void changeColumns(Tile& tile, int size, Row (*change)(const Row&)) {
    for (int x = 0; x < size; ++x) {
        Row column(size);
        for (int y = 0; y < size; ++y)
            column[y] = tile[y][x];
        column = change(column);
        for (int y = 0; y < size; ++y)
            tile[y][x] = column[y];
    }
}

struct Bits {
    std::vector<bool> bits;
    std::size_t position = 0;

    // Puts the lowest bit first, as `take` expects. Nothing is written if `count` is 0 or
    // negative.
    void put(int value, int count) {
        for (int i = 0; i < count; ++i)
            bits.push_back(value >> i & 1);
    }
    // Throws `std::out_of_range` if the stream ends too early.
    int take(int count) {
        int value = 0;
        for (int i = 0; i < count; ++i)
            value |= int(bits.at(position++)) << i;
        return value;
    }
    /// Skips zeros up to and including the next 1, but no more than `maxCount` zeros. Returns the number of
    /// zeros.
    int takeZeros(int maxCount) {
        int zeros = 0;
        while (zeros < maxCount && take(1) == 0)
            ++zeros;
        return zeros;
    }
};

/// Writes or reads the trees of one tile.
struct TileCode {
    Tile& tile;
    Bits& bits;
    int quality, prefix, levels;

    /// A group's position: `band` 0 is at the top right, 1 at the bottom left, 2 at the bottom right.
    struct Group {
        int band, level, i, j;
        // The number of bits that a coefficient gains in importance. Coarser levels therefore lose
        // fewer bits to the quality, and the bottom right band loses more.
        int weight() const { return level - (band == 2); }
        // Each coefficient leads to four at twice its position, one level finer: row 3, column 1
        // leads to rows 6 and 7, columns 2 and 3 of the same band.
        Group child(int n) const { return {band, level - 1, 2 * i + n / 2, 2 * j + n % 2}; }
    };
    int& coefficient(Group group, int n) {
        const int size = int(tile.size()) >> group.level;
        return tile[(group.band > 0 ? size : 0) + 2 * group.i + n / 2]
                   [(group.band != 1 ? size : 0) + 2 * group.j + n % 2];
    }

    // Returns the weighted bit length of the greatest magnitude in the group and the groups below
    // it, or 0 if all are zero. A 13 of weight 1 counts as 4 + 1 = 5.
    int treeLevel(Group group) {
        int greatest = 0;
        for (int n = 0; n < 4; ++n)
            greatest = std::max(greatest, std::abs(coefficient(group, n)));
        int result = greatest == 0 ? 0 : std::bit_width(unsigned(greatest)) + group.weight();
        for (int n = 0; group.level > 1 && n < 4; ++n)
            result = std::max(result, treeLevel(group.child(n)));
        return result;
    }

    void write(Group group) {
        const int level = treeLevel(group);
        if (level <= quality)
            return;
        // A higher quality drops more bits, and 0 drops none. With quality 3, weight 1 and level
        // 5, two bits are dropped and two are written, so 13 becomes 3.
        const int dropped = std::max(quality - group.weight(), 0);
        const int width = std::max(level - dropped - group.weight(), 0);
        for (int n = 0; n < 4; ++n) {
            const int value = coefficient(group, n), magnitude = std::abs(value) >> dropped;
            bits.put(magnitude, width);
            if (magnitude != 0)
                bits.put(value < 0, 1);
        }
        if (group.level == 1)
            return;
        // With level 6, quality 2 and child levels 5, 3, 2 and 0, `range` is 4, `drop` is 1, 3, 4,
        // 4 and `common` is 1. The bits are 01, then 1, 001, 000 and 000. A full count needs no
        // final 1, and such children have nothing to write.
        const int range = level - quality;
        int drop[4];
        for (int n = 0; n < 4; ++n)
            drop[n] = std::min(range, level - treeLevel(group.child(n)));
        const int common = *std::min_element(drop, drop + 4);
        bits.put(0, common);
        if (common == range)
            return;
        bits.put(1, 1);
        for (const int zeros : drop) {
            bits.put(0, zeros - common);
            if (zeros < range)
                bits.put(1, 1);
        }
        for (int n = 0; n < 4; ++n)
            write(group.child(n));
    }

    // `relative` is the tree's level less the quality, and is positive. Coefficients that aren't
    // in the stream keep the 0 from `restore`.
    void read(Group group, int relative) {
        const int dropped = std::max(quality - group.weight(), 0);
        const int width = std::max(relative + quality - dropped - group.weight(), 0);
        // Moves a shortened value to about the middle of those that share its kept bits: with
        // quality 3 and weight 1, 12 to 15 all become 13.
        const int offset = quality >= 1 ? ((1 << (quality - 1)) - 1) >> group.weight() : 0;
        for (int n = 0; n < 4; ++n)
            if (const int value = bits.take(width); value != 0) {
                const int magnitude = (value << dropped) + offset;
                coefficient(group, n) = bits.take(1) ? -magnitude : magnitude;
            }
        if (group.level == 1)
            return;
        relative -= bits.takeZeros(relative);
        if (relative == 0)
            return;
        int children[4];
        for (int& child : children)
            child = relative - bits.takeZeros(relative);
        for (int n = 0; n < 4; ++n)
            if (children[n] > 0)
                read(group.child(n), children[n]);
    }
};

int depthOf(const WaveletFormat& format) {
    return format.type == WaveletCodecType::Samples10 ? 10 : 8;
}

void code(Tile tile, int depth, int quality, bool longerPrefix, Bits& bits) {
    int levels = 0;
    for (int size = int(tile.size()); size > 2; size /= 2, ++levels) {
        changeRows(tile, size, forward);
        changeColumns(tile, size, forward);
    }
    for (int n = 0; n < 4; ++n)
        bits.put(tile[n / 2][n % 2], depth);
    const int prefix = depth + levels + longerPrefix;
    TileCode trees{tile, bits, quality, prefix, levels};
    // A tile of 64 with 8 bits has a `prefix` of 13 without `longerPrefix`. With quality 2, a tree
    // of level 9 gets 4 zeros and a 1, from which `restore` computes 13 - 2 - 4 = 7, its level
    // above the quality.
    for (int band = 0; band < 3; ++band) {
        const int level = std::max(trees.treeLevel({band, levels, 0, 0}), quality);
        bits.put(0, prefix - level);
        if (level > quality)
            bits.put(1, 1);
        trees.write({band, levels, 0, 0});
    }
}

Tile restore(int tileSize, int depth, int quality, bool longerPrefix, Bits& bits) {
    Tile tile(tileSize, Row(tileSize));
    const int levels = std::bit_width(unsigned(tileSize)) - 2;
    for (int n = 0; n < 4; ++n)
        tile[n / 2][n % 2] = bits.take(depth);
    const int prefix = depth + levels + longerPrefix;
    TileCode trees{tile, bits, quality, prefix, levels};
    for (int band = 0; band < 3; ++band)
        if (const int zeros = bits.takeZeros(prefix - quality); zeros < prefix - quality)
            trees.read({band, levels, 0, 0}, prefix - quality - zeros);
    // Reverses `code`: from the smallest square to the largest, and columns before rows. Because
    // of the rounding, another order would give other samples.
    for (int size = 4; size <= tileSize; size *= 2) {
        changeColumns(tile, size, inverse);
        changeRows(tile, size, inverse);
    }
    // Dropped bits can push samples out of range, and the later cast to a byte would wrap them.
    for (Row& row : tile)
        for (int& sample : row)
            sample = std::clamp(sample, 0, (1 << depth) - 1);
    return tile;
}

/// Calls work(x, y, columns, rows) for each tile.
template <typename Work>
void forEachTile(const WaveletFormat& format, int tileSize, const Work& work) {
    const int width = int(format.width), height = int(format.height);
    for (int y = 0; y < height; y += tileSize)
        for (int x = 0; x < width; x += tileSize)
            work(x, y, std::min(tileSize, width - x), std::min(tileSize, height - y));
}

// Depends on the width alone, so that both directions agree: 640 gives 128, and 720 gives 64.
int tileSizeFor(const WaveletFormat& format) {
    return format.width % 256 == 0 ? 256 : format.width % 128 == 0 ? 128 : 64;
}

int limited(int value) {
    return std::clamp(value, 0, 255);
}

} // namespace

std::vector<std::uint8_t> codePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& frame,
                                      unsigned quality, bool longerPrefix) {
    Bits bits;
    bits.put(int(quality), 4);
    const int tileSize = tileSizeFor(format);
    forEachTile(format, tileSize, [&](int left, int top, int columns, int rows) {
        // Samples outside the frame stay 128, so that tiles at the right and bottom edges are full
        // squares too.
        Tile luma(tileSize, Row(tileSize, 128)), chroma = luma;
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                const auto pixelAt = [&](int column) {
                    return &frame[((top + y) * format.width + left + column) * format.bytesPerPixel];
                };
                const std::uint8_t *pixel = pixelAt(x), *next = pixelAt(x - x % 2 + 1);
                // Even columns go to the left half and odd ones to the right, so that each half
                // holds one colour component: with 64 columns, x = 5 goes to 34.
                int& colour = chroma[y][x % 2 * columns / 2 + x / 2];
                const auto difference = [&](int red, int green, int blue) {
                    const std::uint8_t* first = pixelAt(x - x % 2);
                    // 4210688 is 128.5 in units of 1/32768: the middle value 128, and a half for
                    // rounding. The factors of each call add up to 0, so grey gives 128.
                    const auto value = [&](const std::uint8_t* p) {
                        return (red * p[0] + green * p[1] + blue * p[2] + 4210688) >> 15;
                    };
                    return limited((value(first) + value(next)) >> 1);
                };
                switch (format.type) {
                case WaveletCodecType::Samples8:
                    luma[y][x] = pixel[0];
                    break;
                case WaveletCodecType::Samples10:
                    luma[y][x] = (pixel[0] | pixel[1] << 8) >> (format.bitsPerPixel - 10);
                    break;
                case WaveletCodecType::Yuv422:
                    luma[y][x] = pixel[0];
                    colour = pixel[1];
                    break;
                case WaveletCodecType::Rgb:
                    luma[y][x] =
                        limited((9798 * pixel[0] + 19235 * pixel[1] + 3736 * pixel[2] + 16384) >> 15);
                    colour = x % 2 == 0 ? difference(-5529, -10855, 16384) : difference(16384, -13720, -2664);
                }
            }
        code(luma, depthOf(format), int(quality), longerPrefix, bits);
        if (format.type == WaveletCodecType::Rgb || format.type == WaveletCodecType::Yuv422)
            code(chroma, 8, int(quality), longerPrefix, bits);
    });
    // Pads the stream with zeros to whole 32-bit words: 33 bits take 8 bytes.
    std::vector<std::uint8_t> bytes((bits.bits.size() + 31) / 32 * 4);
    for (std::size_t i = 0; i < bits.bits.size(); ++i)
        bytes[i / 8] |= std::uint8_t(bits.bits[i] << i % 8);
    return bytes;
}

std::vector<std::uint8_t> restorePlainly(const WaveletFormat& format, const std::vector<std::uint8_t>& stream,
                                         bool longerPrefix) {
    Bits bits;
    for (const std::uint8_t byte : stream)
        bits.put(byte, 8);
    const int quality = bits.take(4), tileSize = tileSizeFor(format);
    std::vector<std::uint8_t> frame(format.frameSize());
    forEachTile(format, tileSize, [&](int left, int top, int columns, int rows) {
        const Tile luma = restore(tileSize, depthOf(format), quality, longerPrefix, bits);
        Tile chroma;
        if (format.type == WaveletCodecType::Rgb || format.type == WaveletCodecType::Yuv422)
            chroma = restore(tileSize, 8, quality, longerPrefix, bits);
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < columns; ++x) {
                std::uint8_t* pixel = &frame[((top + y) * format.width + left + x) * format.bytesPerPixel];
                const int sample = luma[y][x];
                // Has 7 fractional bits, and the 64 added before each shift rounds. A `cr` of 228
                // gives 17946, which adds 140 to red.
                const auto product = [&](double factor, int colour) {
                    return int(std::lround(factor * 128 * (colour - 128)));
                };
                switch (format.type) {
                case WaveletCodecType::Samples8:
                    pixel[0] = std::uint8_t(sample);
                    break;
                case WaveletCodecType::Samples10:
                    pixel[0] = std::uint8_t(sample << (format.bitsPerPixel - 10));
                    pixel[1] = std::uint8_t(sample << (format.bitsPerPixel - 10) >> 8);
                    break;
                case WaveletCodecType::Yuv422:
                    pixel[0] = std::uint8_t(sample);
                    pixel[1] = std::uint8_t(chroma[y][x % 2 * columns / 2 + x / 2]);
                    break;
                case WaveletCodecType::Rgb: {
                    const int cb = chroma[y][x / 2], cr = chroma[y][columns / 2 + x / 2];
                    pixel[0] = std::uint8_t(limited(sample + ((product(1.402, cr) + 64) >> 7)));
                    pixel[1] = std::uint8_t(
                        limited(sample + ((product(-0.34414, cb) + product(-0.71414, cr) + 64) >> 7)));
                    pixel[2] = std::uint8_t(limited(sample + ((product(1.772, cb) + 64) >> 7)));
                }
                }
            }
    });
    return frame;
}

} // namespace Wavelet
