/*
 * Compares resize with a slow bilinear interpolation in floating point, for several sample sizes
 * and scales. Two kinds of formats have tests of their own, since neighboring samples there don't
 * belong to the same channel: Bayer mosaics, whose cells are copied whole, and YUV 4:2:2, whose
 * luma and chroma are scaled separately. The last test covers the frames and data types that
 * resize rejects.
 */
#include "common/video_processor/resize.h"

#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"

#include <cmath>

using namespace Common;
using namespace Common::VideoProcessor;

namespace {

// Describes interleaved samples: a pixel takes channels * sampleBytes bytes.
struct Layout {
    VideoFormat format;
    unsigned depth, channels, sampleBytes;
};

// Changes a copy of the data type, so the frame's own type stays as it is. The stride is set last
// and leaves no padding, which lets the tests calculate positions in the result from its width.
FrameHandle resized(const FrameHandle& frame, unsigned width, unsigned height) {
    const DataTypeHandle target = frame->getDataType()->clone();
    setWidth(*target, width);
    setHeight(*target, height);
    setStride(*target, width * getBytesPerPixel(target));
    return resize(frame, target, defaultAllocator);
}

// Copies the bytes because padding can put a sample at an odd address. A double holds 32-bit
// samples exactly.
double sampleOf(const Pixels& pixels, std::size_t offset, unsigned bytes) {
    std::uint32_t value = 0;
    std::memcpy(&value, &pixels[offset], bytes);
    return value;
}

/// Returns the mean of the four nearest samples, weighted by their distance from the center of the pixel.
double mixed(const Pixels& pixels, const Layout& layout, unsigned stride, const unsigned (&from)[2],
             const unsigned (&to)[2], const unsigned (&at)[2], unsigned channel) {
    double position[2];
    unsigned next[2];
    for (int i = 0; i < 2; ++i) {
        // Maps the center of a target pixel to the source. From 100 to 50 columns, column 0 is at
        // 0.5 * 2 - 0.5 = 0.5, halfway between columns 0 and 1. When enlarging from 33 to 100, it
        // would be at -0.335, so it is limited to the first pixel.
        position[i] = std::clamp((at[i] + 0.5) * from[i] / to[i] - 0.5, 0.0, from[i] - 1.0);
        // At the last pixel, the neighbor is the pixel itself. This also covers sources with a
        // single row or column.
        next[i] = std::min(unsigned(position[i]) + 1, from[i] - 1);
    }
    const auto sample = [&](unsigned x, unsigned y) {
        return sampleOf(pixels, y * stride + (x * layout.channels + channel) * layout.sampleBytes,
                        layout.sampleBytes);
    };
    const unsigned x = unsigned(position[0]), y = unsigned(position[1]);
    const double right = position[0] - x, lower = position[1] - y;
    return (1 - lower) * ((1 - right) * sample(x, y) + right * sample(next[0], y)) +
           lower * ((1 - right) * sample(x, next[1]) + right * sample(next[0], next[1]));
}

} // namespace

TEST(Resize, InterpolatesBetweenTheNearestPixels) {
    const Layout layouts[] = {{VideoFormat::Monochrome, 8, 1, 1}, {VideoFormat::Bgr24, 24, 3, 1},
                              {VideoFormat::Argb, 32, 4, 1},      {VideoFormat::Monochrome, 12, 1, 2},
                              {VideoFormat::Rgb48, 48, 3, 2},     {VideoFormat::Monochrome, 32, 1, 4}};
    // The sizes cover exact halves, slight and strong reduction, enlargement, different directions
    // for width and height, and a single pixel as source or target.
    const unsigned sizes[][4] = {{100, 10, 75, 7}, {100, 10, 50, 5},  {99, 6, 50, 3}, {130, 9, 20, 2},
                                 {33, 4, 100, 11}, {200, 3, 199, 30}, {1, 1, 40, 3},  {2, 50, 1, 1}};
    onEveryTarget([&] {
        for (const Layout& layout : layouts)
            for (const auto& [width, height, newWidth, newHeight] : sizes) {
                // Three bytes of padding put every other row of the 2-byte and 4-byte samples at
                // an odd offset.
                const unsigned pixelBytes = layout.channels * layout.sampleBytes,
                               stride = width * pixelBytes + 3;
                const Pixels pixels = noise(stride * height);
                const FrameHandle frame =
                    testFrame(layout.format, layout.depth, width, stride, height, pixels);
                const FrameHandle result = resized(frame, newWidth, newHeight);
                EXPECT_EQ(result->getFrameNumber(), 56u);
                const Pixels actual = pixelsOf(result);
                ASSERT_EQ(actual.size(), newWidth * newHeight * pixelBytes);
                // Collects the largest error, so a broken size gives one message instead of one
                // per sample.
                double worst = 0;
                for (unsigned y = 0; y < newHeight; ++y)
                    for (unsigned x = 0; x < newWidth; ++x)
                        for (unsigned channel = 0; channel < layout.channels; ++channel)
                            worst = std::max(
                                worst, std::abs(mixed(pixels, layout, stride, {width, height},
                                                      {newWidth, newHeight}, {x, y}, channel) -
                                                sampleOf(actual,
                                                         ((y * newWidth + x) * layout.channels + channel) *
                                                             layout.sampleBytes,
                                                         layout.sampleBytes)));
                // Rounding to the nearest integer costs up to 0.5. The rest allows for slightly
                // inexact weights, even with 32-bit samples.
                EXPECT_LT(worst, 0.55)
                    << frame->getDataType()->toString() << " to " << newWidth << "x" << newHeight;
            }
    });
}

TEST(Resize, KeepsBayerCellsIntact) {
    // The value of each sample is its column plus 16 times its row.
    const auto mosaic = [](unsigned width, unsigned height) {
        // The result shows which source pixel was copied: 35 is row 2, column 3. Interpolated
        // values would not fit this pattern.
        Pixels pixels;
        for (unsigned y = 0; y < height; ++y)
            for (unsigned x = 0; x < width; ++x)
                pixels.push_back(static_cast<std::uint8_t>(16 * y + x));
        return testFrame(VideoFormat::BayerGrbg, 8, width, width, height, pixels);
    };
    // An even position gets an even source position and an odd one an odd one, so colors stay in
    // place. From 8 to 4 columns, cells 0 and 2 remain, which are columns 0, 1, 4 and 5. With an
    // odd target size, the last column or row repeats the start of the cell before it. A source
    // with just one column has no odd position to offer, so column 0 is used throughout.
    const struct {
        unsigned width, height, newWidth, newHeight;
        Pixels columns, rows;
    } cases[] = {
        {8, 8, 4, 4, {0, 1, 4, 5}, {0, 1, 4, 5}}, {4, 2, 8, 4, {0, 1, 0, 1, 2, 3, 2, 3}, {0, 1, 0, 1}},
        {8, 6, 5, 3, {0, 1, 2, 3, 2}, {0, 1, 0}}, {5, 5, 1, 10, {0}, {0, 1, 0, 1, 2, 3, 2, 3, 2, 3}},
        {1, 3, 3, 2, {0, 0, 0}, {0, 1}},
    };
    for (const auto& [width, height, newWidth, newHeight, columns, rows] : cases) {
        Pixels expected;
        for (const unsigned row : rows)
            for (const unsigned column : columns)
                expected.push_back(static_cast<std::uint8_t>(16 * row + column));
        const FrameHandle result = resized(mosaic(width, height), newWidth, newHeight);
        EXPECT_EQ(pixelsOf(result), expected) << width << "x" << height << " to " << newWidth;
        EXPECT_EQ(getVideoFormat(result->getDataType()), VideoFormat::BayerGrbg);
    }
}

/// The luma increases from left to right. The left half of the picture is red, the right half is blue.
TEST(Resize, ScalesLumaAndChromaOfYuv422Separately) {
    for (const auto& [format, luma] :
         {std::pair(VideoFormat::YCbCr422Bt601, 0u), {VideoFormat::Uyv422, 1u}}) {
        for (const unsigned depth : {8u, 12u}) {
            // 12-bit samples use 16 times the values, at most 200 * 16 = 3200, which stays below
            // 4096.
            const unsigned scale = depth == 8 ? 1 : 16, width = 64, height = 6;
            // Builds the row that is expected when each pixel covers this many source columns. A
            // step of 1 gives the source itself. The capture with an initializer is needed because
            // C++17 can't capture a structured binding directly.
            const auto words422 = [&, luma = luma](unsigned columns, unsigned step) {
                std::vector<std::uint16_t> samples;
                for (unsigned i = 0; i < columns * 2; ++i) {
                    // The source column where this pixel starts.
                    const unsigned x = i / 2 * step;
                    const bool isRed = x < width / 2, isCr = i / 2 % 2;
                    // The mean of the luma 2 * x and 2 * (x + 1) is 2 * x + 1, hence step - 1. Cb
                    // and Cr take turns from pixel to pixel: red has Cr 200 and Cb 60, blue the
                    // opposite. The color edge falls between two target pixels, so no chroma value
                    // may be a mixture.
                    samples.push_back(std::uint16_t(scale * (i % 2 == luma   ? 2 * x + (step - 1)
                                                             : isRed == isCr ? 200
                                                                             : 60)));
                }
                return samples;
            };
            const auto pixelsFor = [&](const std::vector<std::uint16_t>& row, unsigned rows) {
                std::vector<std::uint16_t> all;
                // All rows are equal, so halving the height doesn't change any value.
                for (unsigned y = 0; y < rows; ++y)
                    all.insert(all.end(), row.begin(), row.end());
                return depth == 8 ? Pixels(all.begin(), all.end()) : words(all);
            };
            const unsigned pixelBytes = depth == 8 ? 2 : 4;
            const FrameHandle frame = testFrame(format, depth, width, pixelBytes * width, height,
                                                pixelsFor(words422(width, 1), height));
            const FrameHandle half = resized(frame, width / 2, height / 2);
            EXPECT_EQ(pixelsOf(half), pixelsFor(words422(width / 2, 2), height / 2))
                << videoFormatToString(format) << depth;
        }
    }
}

TEST(Resize, ReportsWhyAFrameCannotBeResized) {
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 8, 4, 4, 1, Pixels(4));
    // The requested size and stride match the source, so the same frame comes back without a copy.
    EXPECT_EQ(resized(frame, 4, 1), frame);
    const auto message = [&](const FrameHandle& source, const DataTypeHandle& target) {
        return raisedText([&] { resize(source, target, defaultAllocator); });
    };
    const auto type = [](VideoFormat format, unsigned depth) {
        return VideoDataType::create(depth, 2, 8, 1, format);
    };
    EXPECT_EQ(message(nullptr, type(VideoFormat::Monochrome, 8)),
              "Could not resize frame. Can't process empty frame.");
    EXPECT_EQ(message(frame, nullptr), "Could not resize frame. Can't process frame with empty data type.");
    EXPECT_EQ(message(frame, type(VideoFormat::Monochrome, 12)),
              "Could not resize frame. The bit depth of the source frame and the requested data type are not "
              "the same.");
    EXPECT_EQ(message(frame, type(VideoFormat::BayerGrbg, 8)),
              "Could not resize frame. The video format of the source frame and the requested data type are "
              "not the same.");
    // Format and depth agree here, so the frame passes the checks above and fails because of its
    // layout. The message names the size of the source, 1x1, not that of the target.
    EXPECT_EQ(message(testFrame(VideoFormat::Rgb30, 32, 1, 4, 1, Pixels(4)), type(VideoFormat::Rgb30, 32)),
              "Could not resize frame. Resize of RGB30 1x1 is not supported.");
}
