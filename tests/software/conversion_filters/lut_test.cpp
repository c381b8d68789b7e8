/*
 * Runs the graymap and rgbmap filters on generated frames and compares the bytes they return with
 * expected ones. frameOf turns a list of samples into a frame of one row, convertedBy sends it
 * through a filter with the given settings, and pixelsOf gets the bytes back. The results for
 * curves and gains are written out as numbers. For saturation, an integer formula computes them
 * from the filter's own output at default settings.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <cmath>
#include <numeric>

using namespace Common;

// Tests the two filters that look up samples in tables.

namespace {

using Settings = std::vector<Setting::Values::value_type>;
using Samples = std::vector<std::uint16_t>;

// Samples become 16-bit words for 48-bit color and for gray deeper than 8 bits, otherwise single
// bytes, which they must then fit. The list must hold whole pixels, because the width is the byte
// count divided by the pixel size: six bytes of Rgb24 are two pixels.
FrameHandle frameOf(VideoFormat format, unsigned depth, const Samples& samples) {
    const unsigned pixelBytes = bytesPerPixel(format, depth);
    const bool isWords = format == VideoFormat::Rgb48 || format == VideoFormat::Bgr48 ||
                         (format == VideoFormat::Monochrome && depth > 8);
    const Pixels pixels = isWords ? words(samples) : Pixels(samples.begin(), samples.end());
    const auto bytes = static_cast<unsigned>(pixels.size());
    return testFrame(format, depth, bytes / pixelBytes, bytes, 1, pixels);
}

Samples allBytes() {
    Samples samples(256);
    std::iota(samples.begin(), samples.end(), std::uint16_t(0));
    return samples;
}

TEST(LookUpTables, ApplyBrightnessContrastGammaAndGain) {
    // The results fit brightness, contrast, gamma and gain applied in this order on a scale from 0
    // to 1. For 90: 0.353 * 0.8 = 0.282, (0.282 - 0.5) * tan(58.5°) + 0.5 = 0.145, 0.145 ^ (1 /
    // 1.8) = 0.342, and 0.342 * 1.3 = 0.444, which is 113 of 255.
    const Settings curve{{"Brightness", -0.2}, {"Contrast", 0.3}, {"Gamma", 1.8}, {"Gain", 1.3}};
    const struct {
        Settings settings;
        unsigned depth;
        Samples samples, results;
    } cases[] = {
        {curve, 8, {90, 150, 200}, {113, 213, 255}},
        {{{"Gamma", 2.0}}, 8, {64}, {127}},
        {{{"Gamma", 2.0}}, 12, {1000}, {2023}},
        {{{"Gain", 2.0}}, 12, {1000, 3000}, {2000, 4095}},
        {{{"Gain", 10.0}}, 8, {0, 25, 26, 255}, {0, 250, 255, 255}},
        {{{"Brightness", 0.5}}, 8, {100}, {177}},
        {{{"Brightness", -0.5}}, 8, {100}, {50}},
        {{{"Brightness", 2.0}}, 8, {0, 100}, {255, 255}},
        {{{"Contrast", 0.5}}, 8, {100}, {61}},
        {{{"Contrast", -1.0}}, 8, {0, 255}, {127, 127}},
        {{{"Gamma", -1.0}}, 8, {0, 255}, {0, 0}},
        {{}, 16, {0, 65535}, {0, 65535}},
        {{}, 6, {5, 63}, {5, 63}},
    };
    for (const auto& [settings, depth, samples, results] : cases)
        EXPECT_EQ(
            pixelsOf(convertedBy("graymap", settings, frameOf(VideoFormat::Monochrome, depth, samples))),
            pixelsOf(frameOf(VideoFormat::Monochrome, depth, results)));

    // At default settings the 8-bit table differs from the identity: four runs of eight entries
    // come out one lower, so 196 becomes 195 while 204 stays.
    Samples nearly = allBytes();
    for (const unsigned first : {196, 212, 228, 244})
        for (unsigned i = first; i < first + 8; ++i)
            --nearly[i];
    onEveryTarget([&] {
        EXPECT_EQ(pixelsOf(convertedBy("graymap", {}, frameOf(VideoFormat::Monochrome, 8, allBytes()))),
                  pixelsOf(frameOf(VideoFormat::Monochrome, 8, nearly)));
    });
}

/// The gains halve red, keep green and remove blue.
TEST(LookUpTables, ApplyGainsToTheCorrectChannelsOfEachFormat) {
    const Settings gains{{"Red Gain", 0.5}, {"Blue Gain", 0.0}};
    // Samples stand in memory order, so the Bgr rows start with blue. The fourth byte of 32-bit
    // pixels, Bayer frames and YCbCr frames must stay as they are.
    const struct {
        VideoFormat format;
        unsigned depth;
        Samples samples, results;
    } cases[] = {
        {VideoFormat::Rgb24, 24, {100, 90, 80}, {50, 90, 0}},
        {VideoFormat::Bgr24, 24, {80, 90, 100}, {0, 90, 50}},
        {VideoFormat::Rgb32, 32, {100, 90, 80, 200}, {50, 90, 0, 200}},
        {VideoFormat::Bgr32, 32, {80, 90, 100, 200}, {0, 90, 50, 200}},
        {VideoFormat::Rgb48, 48, {1000, 900, 800}, {500, 900, 0}},
        {VideoFormat::Bgr48, 48, {800, 900, 1000}, {0, 900, 500}},
        {VideoFormat::BayerRggb, 8, {100, 90}, {100, 90}},
        {VideoFormat::YCbCr422Bt601, 8, {100, 90, 80, 200}, {100, 90, 80, 200}},
    };
    onEveryTarget([&] {
        for (const auto& [format, depth, samples, results] : cases)
            EXPECT_EQ(pixelsOf(convertedBy("rgbmap", gains, frameOf(format, depth, samples))),
                      pixelsOf(frameOf(format, depth, results)))
                << videoFormatToString(format);
        // Gray frames become Rgb24, as one gray sample can't hold three different channels.
        // Samples are scaled to 8 bits first: 25 of 63 becomes 101 and 1607 of 4095 becomes 100.
        // Half of either is 50 after truncation.
        for (const auto& [depth, sample] : {std::pair{8u, 100}, {6u, 25}, {12u, 1607}}) {
            const FrameHandle frame =
                convertedBy("rgbmap", gains, frameOf(VideoFormat::Monochrome, depth, Samples(2, sample)));
            EXPECT_EQ(frame->getDataType()->toString(),
                      frameOf(VideoFormat::Rgb24, 24, Samples(6))->getDataType()->toString());
            const std::uint8_t gray = depth == 6 ? 101 : 100;
            EXPECT_EQ(pixelsOf(frame), (Pixels{50, gray, 0, 50, gray, 0}));
        }
    });
}

/// Calculates with integers, based on the color's hue.
std::array<int, 3> saturated(std::array<int, 3> color, double change) {
    const auto [red, green, blue] = color;
    const int value = std::ranges::max(color), range = value - std::ranges::min(color);
    // Grays have no hue. Black ends here too, so neither range nor value is 0 in the divisions
    // below.
    if (range == 0)
        return color;
    // The color circle has 1530 steps, six sectors of 255. For {200, 60, 140} the hue is -80 * 255
    // / 140 = -145, which wraps to 1385 in sector 5.
    int hue = value == red     ? (green - blue) * 255 / range
              : value == green ? (blue - red) * 255 / range + 510
                               : (red - green) * 255 / range + 1020;
    hue += hue < 0 ? 1530 : 0;
    int saturation = range * 255 / value;
    const int part = static_cast<int>(std::abs(change) * 255);
    // A positive change moves the saturation towards 255, a negative one towards 0. With 0.4, part
    // is 102 and a saturation of 178 becomes 102 + 153 * 178 / 255 = 208. The integer divisions
    // must keep their order, since each one truncates.
    saturation = (change > 0 ? part : 0) + (255 - part) * saturation / 255;
    const int chroma = saturation * value / 255, other = (255 - std::abs(hue % 510 - 255)) * chroma / 255;
    const int sectors[][3] = {{chroma, other, 0}, {other, chroma, 0}, {0, chroma, other},
                              {0, other, chroma}, {other, 0, chroma}, {chroma, 0, other}};
    for (int i = 0; i < 3; ++i)
        color[i] = std::min(255, sectors[hue / 255][i] + value - chroma);
    return color;
}

TEST(LookUpTables, MatchTheSaturationFormulaExactly) {
    EXPECT_EQ(saturated({200, 60, 140}, 0.4), (std::array{200, 37, 129}));
    EXPECT_EQ(saturated({200, 60, 140}, -0.4), (std::array{200, 117, 164}));
    EXPECT_EQ(saturated({100, 150, 200}, 0.5), (std::array{51, 125, 200}));

    constexpr unsigned width = 256 * 7;
    const auto check = [&](VideoFormat format, unsigned pixelBytes, double change) {
        const FrameHandle frame = testFrame(format, 8 * pixelBytes, width, pixelBytes * width, 256,
                                            noise(pixelBytes * width * 256));
        // The formula starts from the output at default settings, so that it sees the samples
        // after the tables and not the raw noise.
        const Pixels before = pixelsOf(convertedBy("rgbmap", {}, frame));
        Pixels expected = before;
        for (std::size_t i = 0; i < expected.size(); i += pixelBytes) {
            const auto color = saturated({before[i], before[i + 1], before[i + 2]}, change);
            std::ranges::copy(color, expected.begin() + i);
        }
        EXPECT_TRUE(pixelsOf(convertedBy("rgbmap", {{"Saturation", change}}, frame)) == expected)
            << change << " " << videoFormatToString(format);
    };
    onEveryTarget([&] {
        // 0.001 makes part 0, so only the rounding on the way through the hue can alter a pixel.
        for (const double change : {-1.0, -0.4, 0.001, 0.5, 1.0}) {
            check(VideoFormat::Rgb24, 3, change);
            check(VideoFormat::Bgr32, 4, change);
        }
    });
    const FrameHandle deep = frameOf(VideoFormat::Rgb48, 48, {1000, 900, 800});
    EXPECT_EQ(pixelsOf(convertedBy("rgbmap", {{"Saturation", 0.5}}, deep)), pixelsOf(deep));
}

} // namespace
