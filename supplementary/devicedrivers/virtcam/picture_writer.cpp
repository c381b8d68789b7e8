#include "supplementary/devicedrivers/virtcam/picture_writer.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace VirtualCamera {

namespace {

using Channels = PictureWriter::Channels;

// Source pixels consist of a blue, a green and a red byte.

int grayOf(const std::uint8_t* pixel) {
    return (pixel[0] + pixel[1] + pixel[2]) / 3;
}

PictureWriter::ChannelBits channelBits(PixelFormat::Channel channel) {
    PictureWriter::ChannelBits all{};
    if (channel.bits == 0) // `start` may be after the last bit
        return all;
    for (std::uint64_t value = 0; value < all.size(); ++value) {
        const std::uint64_t scaled = channel.bits < 8 ? value >> (8 - channel.bits) : value;
        const int position = channel.start + std::max(0, channel.bits - 8);
        const int word = position / 64, shift = position % 64;
        all[value][word] = scaled << shift;
        if (shift > 56 && word + 1 < int(all[value].size()))
            all[value][word + 1] = scaled >> (64 - shift);
    }
    return all;
}

template <std::size_t bytes, bool isGray>
void writePixels(const Channels& channels, const std::uint8_t* from, int width, int step, std::uint8_t* to) {
    constexpr std::size_t words = (bytes + 7) / 8;
    for (int x = 0; x < width; ++x, from += 3, to += step) {
        std::uint64_t pixel[words];
        for (std::size_t word = 0; word < words; ++word) {
            if constexpr (isGray)
                pixel[word] = channels.gray[grayOf(from)][word];
            else
                pixel[word] = channels.blue[from[0]][word] | channels.green[from[1]][word] |
                              channels.red[from[2]][word];
        }
        std::memcpy(to, pixel, bytes);
    }
}

using WritePixels = decltype(&writePixels<1, true>);

/// The functions for pixels of 1, 2, 3 and more bytes.
template <bool isGray>
constexpr auto pixelWriters = []<std::size_t... bytes>(std::index_sequence<bytes...>) {
    return std::array<WritePixels, sizeof...(bytes)>{&writePixels<bytes + 1, isGray>...};
}
(std::make_index_sequence<maxBytesPerPixel>());

/// Writes a row of a Bayer mosaic: green and blue in even rows, red and green in odd rows.
void writeMosaic(const std::uint8_t* from, int width, int y, std::uint8_t* to) {
    const int even = y % 2 ? 2 : 1;
    for (int x = 0; x < width; ++x)
        to[x] = from[3 * x + (x % 2 ? even - 1 : even)];
}

/// Writes the luma of each pixel, followed by one of its two color differences, in turn. As in frames from
/// analog YUV video, all values are in video range, and the color differences aren't averaged over
/// neighboring pixels. Calculates with 16 fractional bits.
void writeYuv(const std::uint8_t* from, int width, std::uint8_t* to) {
    constexpr double one = 65536 * 219 / 255.;
    constexpr auto weight = [](double factor) { return int(factor * one + (factor < 0 ? -0.5 : 0.5)); };
    constexpr double redPart = 0.299, greenPart = 0.587, bluePart = 0.114;
    constexpr double u = 1 / 2.032, v = 1 / 1.140; // for B - Y and R - Y
    constexpr int luma[] = {weight(bluePart), weight(greenPart), weight(redPart)};
    constexpr int chroma[][3] = {
        {weight(u * (1 - bluePart)), weight(-u * greenPart), weight(-u * redPart)},
        {weight(-v * bluePart), weight(-v * greenPart), weight(v * (1 - redPart))},
    };
    const auto sum = [](const std::uint8_t* pixel, const int(&weights)[3]) {
        return (weights[0] * pixel[0] + weights[1] * pixel[1] + weights[2] * pixel[2] + 32768) >> 16;
    };
    for (int x = 0; x < width; ++x, from += 3, to += 2) {
        to[0] = 16 + sum(from, luma);
        to[1] = std::clamp(128 + sum(from, chroma[x % 2]), 0, 255);
    }
}

void writeGray(const std::uint8_t* from, int width, std::uint8_t* to) {
    for (int x = 0; x < width; ++x)
        to[x] = static_cast<std::uint8_t>(grayOf(from + 3 * std::ptrdiff_t(x)));
}

} // namespace

PictureWriter::PictureWriter(const FrameFormat& format)
    : m_format(format),
      m_channels{channelBits(format.pixels.blue), channelBits(format.pixels.green),
                 channelBits(format.pixels.red), channelBits({format.pixels.bitDepth, 0})} {}

void PictureWriter::write(const AviSource::Picture& picture, std::uint8_t* frame) const {
    const int width = std::min<int>(picture.width, m_format.width);
    const int height = std::min<int>(picture.height, m_format.height);
    const std::size_t rowSize = std::size_t(m_format.pixels.bytesPerPixel) * m_format.width;
    if (!picture.palette) {
        for (int y = 0; y < height; ++y)
            writeRow(picture.topRow + y * picture.stride, width, y, frame + y * rowSize);
        return;
    }

    std::array<std::array<std::uint8_t, 3>, 256> colors;
    for (std::size_t i = 0; i < colors.size(); ++i) {
        for (int channel = 0; channel < 3; ++channel)
            colors[i][channel] = picture.palette[i] >> 8 * channel;
        // With indexed colors, the mosaic is gray.
        if (m_format.pixels.videoFormat == Common::VideoFormat::BayerGbrg)
            colors[i].fill(grayOf(colors[i].data()));
    }
    std::vector<std::uint8_t> row(3 * std::size_t(width));
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* const indexes = picture.topRow + y * picture.stride;
        for (int x = 0; x < width; ++x)
            std::copy_n(colors[indexes[x]].data(), 3, &row[3 * std::size_t(x)]);
        writeRow(row.data(), width, y, frame + y * rowSize);
    }
}

void PictureWriter::writeRow(const std::uint8_t* pixels, int width, int y, std::uint8_t* row) const {
    const PixelFormat& format = m_format.pixels;
    if (format.videoFormat == Common::VideoFormat::BayerGbrg)
        return writeMosaic(pixels, width, y, row);
    if (format.videoFormat == Common::VideoFormat::Yuv422)
        return writeYuv(pixels, width, row);

    const bool isGray = format.model == StreamingDeviceInfo::Monochrome;
    // These are the most frequent formats: gray bytes, and the pixels of the source without changes.
    const PixelFormat::Channel lowest{8, 0}, middle{8, 8}, highest{8, 16};
    if (isGray && format.bytesPerPixel == 1 && format.bitDepth == 8)
        return writeGray(pixels, width, row);
    if (!isGray && format.bytesPerPixel == 3 && format.blue == lowest && format.green == middle &&
        format.red == highest) {
        std::memcpy(row, pixels, 3 * std::size_t(width));
        return;
    }
    // Don't write the unused fourth byte of 32-bit pixels with 8-bit channels.
    const auto isLowByte = [](PixelFormat::Channel channel) {
        return channel.bits == 8 && channel.start <= 16;
    };
    const bool isPlain =
        !isGray && isLowByte(format.red) && isLowByte(format.green) && isLowByte(format.blue);
    const int bytes = isPlain && format.bytesPerPixel == 4 ? 3 : format.bytesPerPixel;
    (isGray ? pixelWriters<true> : pixelWriters<false>)[bytes - 1](m_channels, pixels, width,
                                                                   format.bytesPerPixel, row);
}

} // namespace VirtualCamera
