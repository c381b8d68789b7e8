// Simple loops, which the compiler turns into vector instructions, once for each set of them.
#undef HWY_TARGET_INCLUDE
// foreach_target.h includes the file at this path again for each further instruction set, so it
// must name this very file.
#define HWY_TARGET_INCLUDE "software/compression_filters/waveletcodec/codec/tile_pixels.cpp"
#include <hwy/foreach_target.h>

#include "software/compression_filters/waveletcodec/codec/tile_pixels.h"

#include <hwy/highway.h>

#include <algorithm>
#include <cstring>

HWY_BEFORE_NAMESPACE();
namespace Wavelet {
namespace HWY_NAMESPACE {
namespace {

using Byte = std::uint8_t;
using Sample = std::int16_t;

// Limits the value in its own type before narrowing it. If an int of 40000 were narrowed first, it
// would become negative and end up as 0 instead of 255.
template <typename Number>
HWY_INLINE Sample toByte(Number value) {
    return static_cast<Sample>(std::clamp<Number>(value, 0, 255));
}

void readBytes(const Byte* HWY_RESTRICT in, std::size_t columns, Sample* HWY_RESTRICT out) {
    for (std::size_t x = 0; x < columns; ++x)
        out[x] = in[x];
}

void writeBytes(const Sample* HWY_RESTRICT in, std::size_t columns, Byte* HWY_RESTRICT out) {
    // Restored samples can lie outside 0 to 255. Without the limit, 256 would wrap to 0.
    for (std::size_t x = 0; x < columns; ++x)
        out[x] = static_cast<Byte>(toByte(in[x]));
}

/// Limits the samples to ten bits, because higher bits don't belong to them and would break the encoding.
void readWords(const Byte* HWY_RESTRICT in, std::size_t columns, unsigned shift, Sample* HWY_RESTRICT out) {
    for (std::size_t x = 0; x < columns; ++x) {
        std::uint16_t sample;
        // Copying the bytes also works at odd addresses, where access through a 16-bit pointer
        // would be undefined.
        std::memcpy(&sample, in + 2 * x, sizeof sample);
        // With a shift of 6, the word 0xFFC0 becomes 1023. With a shift of 0, 0x0C00 is 3072 and
        // is limited to 1023.
        out[x] =
            static_cast<Sample>(std::min<std::uint16_t>(static_cast<std::uint16_t>(sample >> shift), 1023));
    }
}

void writeWords(const Sample* HWY_RESTRICT in, std::size_t columns, unsigned shift, Byte* HWY_RESTRICT out) {
    for (std::size_t x = 0; x < columns; ++x) {
        // Limits the sample before the shift, so that it stays inside the word: 1023 << 6 is
        // 65472.
        const auto sample = static_cast<std::uint16_t>(std::clamp<Sample>(in[x], 0, 1023) << shift);
        std::memcpy(out + 2 * x, &sample, sizeof sample);
    }
}

template <std::size_t pixelBytes>
void readLuma(const Byte* HWY_RESTRICT in, std::size_t columns, Sample* HWY_RESTRICT out) {
    for (std::size_t x = 0; x < columns; ++x) {
        const Byte* pixel = in + pixelBytes * x;
        // The weights are fractions of 32768, and adding 16384 rounds to the nearest integer.
        // White gives (255 * 32769 + 16384) >> 15 = 255. The fourth byte of larger pixels isn't
        // read.
        out[x] = toByte((9798 * pixel[0] + 19235 * pixel[1] + 3736 * pixel[2] + 16384) >> 15);
    }
}

template <std::size_t pixelBytes>
void readChroma(const Byte* HWY_RESTRICT in, std::size_t columns, Sample* HWY_RESTRICT out) {
    // The middle value 128 plus one half for rounding, in units of 1/32768. The three weights of
    // each difference add up to 0, so gray pixels give exactly 128.
    constexpr int zero = 4210688; // 128.5
    const auto blue = [](const Byte* pixel) {
        return (-5529 * pixel[0] - 10855 * pixel[1] + 16384 * pixel[2] + zero) >> 15;
    };
    const auto red = [](const Byte* pixel) {
        return (16384 * pixel[0] - 13720 * pixel[1] - 2664 * pixel[2] + zero) >> 15;
    };
    for (std::size_t j = 0; j < columns / 2; ++j) {
        const Byte* pair = in + 2 * pixelBytes * j;
        // Two pixels of (0, 0, 255) give 256 each, so their mean needs the limit too.
        out[j] = toByte((blue(pair) + blue(pair + pixelBytes)) >> 1);
        out[columns / 2 + j] = toByte((red(pair) + red(pair + pixelBytes)) >> 1);
    }
}

/// What a color difference adds to each channel, multiplied by 128.
struct ChromaTables {
    // The largest product, 1.772 * 128 * -128, is about -29032 and still fits in 16 bits. With
    // twice the factor, it wouldn't.
    std::array<Sample, 256> red{}, greenOfRed{}, greenOfBlue{}, blue{};

    constexpr ChromaTables() {
        for (int i = 0; i < 256; ++i) {
            const auto product = [i](double factor) {
                const double value = factor * 128 * (i - 128);
                // The cast cuts off the fraction, so one half is added away from zero. red[255] is
                // 1.402 * 128 * 127 = 22790.9 and is stored as 22791.
                return static_cast<Sample>(value < 0 ? value - 0.5 : value + 0.5);
            };
            red[i] = product(1.402);
            greenOfRed[i] = product(-0.71414);
            greenOfBlue[i] = product(-0.34414);
            blue[i] = product(1.772);
        }
    }
};

template <std::size_t pixelBytes>
void writeColors(const Sample* HWY_RESTRICT luma, const Sample* HWY_RESTRICT chroma, std::size_t columns,
                 Byte* HWY_RESTRICT out) {
    static constexpr ChromaTables tables;
    Sample red[maxTileSize], green[maxTileSize], blue[maxTileSize];
    for (std::size_t j = 0; j < columns / 2; ++j) {
        // The limit also keeps the index inside the tables, because restored differences can leave
        // the range of a byte.
        const auto cb = static_cast<Byte>(toByte(chroma[j]));
        const auto cr = static_cast<Byte>(toByte(chroma[columns / 2 + j]));
        // Both pixels of a pair get the same color. Adding 64 rounds while the factor 128 is
        // removed: for cr = 255, (22791 + 64) >> 7 = 178.
        red[2 * j] = red[2 * j + 1] = static_cast<Sample>((tables.red[cr] + 64) >> 7);
        green[2 * j] = green[2 * j + 1] =
            static_cast<Sample>((tables.greenOfBlue[cb] + tables.greenOfRed[cr] + 64) >> 7);
        blue[2 * j] = blue[2 * j + 1] = static_cast<Sample>((tables.blue[cb] + 64) >> 7);
    }
    for (std::size_t x = 0; x < columns; ++x) {
        const Sample gray = toByte(luma[x]);
        // The sum can leave the range although `gray` is inside it. If pixels have four bytes, the
        // fourth one in the frame stays as it was.
        out[pixelBytes * x] = static_cast<Byte>(toByte(gray + red[x]));
        out[pixelBytes * x + 1] = static_cast<Byte>(toByte(gray + green[x]));
        out[pixelBytes * x + 2] = static_cast<Byte>(toByte(gray + blue[x]));
    }
}

void readYuvLuma(const Byte* HWY_RESTRICT in, std::size_t columns, Sample* HWY_RESTRICT out) {
    for (std::size_t x = 0; x < columns; ++x)
        out[x] = in[2 * x];
}

void readYuvChroma(const Byte* HWY_RESTRICT in, std::size_t columns, Sample* HWY_RESTRICT out) {
    for (std::size_t j = 0; j < columns / 2; ++j) {
        // Four bytes hold two pixels. With 64 columns, bytes 21 and 23 of the row go to out[5] and
        // out[37].
        out[j] = in[4 * j + 1];
        out[columns / 2 + j] = in[4 * j + 3];
    }
}

void writeYuv(const Sample* HWY_RESTRICT luma, const Sample* HWY_RESTRICT chroma, std::size_t columns,
              Byte* HWY_RESTRICT out) {
    for (std::size_t j = 0; j < columns / 2; ++j) {
        out[4 * j] = static_cast<Byte>(toByte(luma[2 * j]));
        out[4 * j + 1] = static_cast<Byte>(toByte(chroma[j]));
        out[4 * j + 2] = static_cast<Byte>(toByte(luma[2 * j + 1]));
        out[4 * j + 3] = static_cast<Byte>(toByte(chroma[columns / 2 + j]));
    }
}

void readRow(const WaveletFormat& format, const Byte* in, std::size_t columns, unsigned plane, Sample* out) {
    const bool isLuma = plane == 0;
    switch (format.type) {
    case WaveletCodecType::Samples8:
        return readBytes(in, columns, out);
    case WaveletCodecType::Samples10:
        // The sample is in the upper ten bits of the pixel: 16 bits per pixel give a shift of 6,
        // and 10 bits give 0.
        return readWords(in, columns, format.bitsPerPixel - 10, out);
    case WaveletCodecType::Rgb:
        if (format.bytesPerPixel == 3)
            return isLuma ? readLuma<3>(in, columns, out) : readChroma<3>(in, columns, out);
        return isLuma ? readLuma<4>(in, columns, out) : readChroma<4>(in, columns, out);
    case WaveletCodecType::Yuv422:
        return isLuma ? readYuvLuma(in, columns, out) : readYuvChroma(in, columns, out);
    }
}

void writeRow(const WaveletFormat& format, const Sample* luma, const Sample* chroma, std::size_t columns,
              Byte* out) {
    // Unlike `readRow`, this handles both planes at once, because a color pixel needs them
    // together. The formats with one plane ignore `chroma`.
    switch (format.type) {
    case WaveletCodecType::Samples8:
        return writeBytes(luma, columns, out);
    case WaveletCodecType::Samples10:
        return writeWords(luma, columns, format.bitsPerPixel - 10, out);
    case WaveletCodecType::Rgb:
        return format.bytesPerPixel == 3 ? writeColors<3>(luma, chroma, columns, out)
                                         : writeColors<4>(luma, chroma, columns, out);
    case WaveletCodecType::Yuv422:
        return writeYuv(luma, chroma, columns, out);
    }
}

} // namespace
} // namespace HWY_NAMESPACE
} // namespace Wavelet
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace Wavelet {

// Makes a table of the variants for the instruction sets. HWY_DYNAMIC_DISPATCH picks the one that
// suits the processor at run time.
HWY_EXPORT(readRow);
HWY_EXPORT(writeRow);

namespace {

std::size_t offsetOf(const WaveletFormat& format, const TileArea& area, std::size_t row) {
    // Rows follow each other without padding. With a width of 640 and 3 bytes per pixel, row 2 of
    // the tile at (256, 128) starts at (130 * 640 + 256) * 3 = 250368.
    return ((area.y + row) * format.width + area.x) * format.bytesPerPixel;
}

} // namespace

void readPlane(const WaveletFormat& format, const std::uint8_t* frame, const TileArea& area, unsigned plane,
               std::size_t tileSize, TilePlane& tile) {
    constexpr std::int16_t gray = 128;
    for (std::size_t y = 0; y < tileSize; ++y) {
        std::size_t filled = 0;
        if (y < area.rows) {
            HWY_DYNAMIC_DISPATCH(readRow)
            (format, frame + offsetOf(format, area, y), area.columns, plane, tile.row(y));
            filled = area.columns;
        }
        // The transform works on the whole square, so samples outside the frame need a value too.
        // Rows below the frame still have `filled` = 0 and become gray completely.
        std::fill(tile.row(y) + filled, tile.row(y) + tileSize, gray);
    }
}

void writePixels(const WaveletFormat& format, const TilePlane (&planes)[maxPlanes], const TileArea& area,
                 std::uint8_t* frame) {
    for (std::size_t y = 0; y < area.rows; ++y)
        HWY_DYNAMIC_DISPATCH(writeRow)
    (format, planes[0].row(y), planes[1].row(y), area.columns, frame + offsetOf(format, area, y));
}

} // namespace Wavelet
#endif
