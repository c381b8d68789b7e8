/*
 * Draws crosshairs into frames of noise and compares the whole buffer with an expectation painted
 * by hand. Each case gives the settings and the two bars that should result, and all bytes outside
 * the bars must keep their noise.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

// The right and lower edges are exclusive, so a bar made with {} contains no pixel.
struct Bar {
    unsigned x, y, width, height;

    bool has(unsigned column, unsigned row) const {
        return column >= x && column < x + width && row >= y && row < y + height;
    }
};

TEST(Crosshairs, DrawsTheCrossInEachFormat) {
    // The length is a percentage of the shorter side, and positions are rounded down: 20 % of 50
    // is 10, which starts at (100 - 10) / 2 = 45. Sizes above 100 count as 100. The thickness is
    // limited to between 1 and the length, so 10 becomes 6 and -1 becomes 1. With 3 % of 20 pixels
    // the length is 0 and nothing is drawn.
    const struct {
        VideoFormat format;
        unsigned depth, width, height;
        int size, thickness;
        Color color;
        // Formats with one sample per pixel get the mean of the color, (200 + 100 + 50) / 3 = 116,
        // scaled to the depth: 116 * 16 = 1856 for 12 bits.
        Pixels pixel;
        Bar horizontal, vertical;
    } cases[] = {
        {VideoFormat::Monochrome,
         12,
         100,
         50,
         20,
         3,
         {200, 100, 50},
         words({1856}),
         {45, 23, 10, 3},
         {48, 20, 3, 10}},
        {VideoFormat::BayerGbrg, 8, 100, 50, 20, 3, {200, 100, 50}, {116}, {45, 23, 10, 3}, {48, 20, 3, 10}},
        {VideoFormat::Rgb24, 24, 64, 48, 100, 2, {1, 2, 3}, {1, 2, 3}, {8, 23, 48, 2}, {31, 0, 2, 48}},
        {VideoFormat::Bgr24, 24, 64, 48, 500, 2, {1, 2, 3}, {3, 2, 1}, {8, 23, 48, 2}, {31, 0, 2, 48}},
        {VideoFormat::Rgb32, 32, 64, 50, 12, 10, {1, 2, 3}, {1, 2, 3}, {29, 22, 6, 6}, {29, 22, 6, 6}},
        {VideoFormat::Bgr32, 32, 64, 50, 12, -1, {1, 2, 3}, {3, 2, 1}, {29, 24, 6, 1}, {31, 22, 1, 6}},
        {VideoFormat::Monochrome, 8, 20, 20, 3, 2, {9, 9, 9}, {9}, {}, {}},
    };
    for (const auto& [format, depth, width, height, size, thickness, color, pixel, horizontal, vertical] :
         cases) {
        SCOPED_TRACE(videoFormatToString(format));
        // The extra byte leaves a gap after each row, which exposes code that mistakes the width
        // for the stride.
        const unsigned bytes = bytesPerPixel(format, depth), stride = width * bytes + 1;
        Pixels pixels = noise(stride * height);
        const FrameHandle result =
            convertedBy("crosshairs", {{"Size", size}, {"Thickness", thickness}, {"Color", color}},
                        testFrame(format, depth, width, stride, height, pixels));
        // The fourth byte of a pixel isn't changed.
        for (unsigned y = 0; y < height; ++y)
            for (unsigned x = 0; x < width; ++x)
                if (horizontal.has(x, y) || vertical.has(x, y))
                    std::ranges::copy(pixel, &pixels[y * stride + x * bytes]);
        EXPECT_EQ(pixelsOf(result), pixels);
    }
}

} // namespace
