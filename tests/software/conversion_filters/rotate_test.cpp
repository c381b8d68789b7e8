/*
 * Checks the "rotate" filter against a plain per-pixel model of the same turn. One test moves
 * random pictures of several pixel sizes and shapes and compares whole buffers, padding included.
 * The other marks the red samples of Bayer pictures and checks that the format of the result still
 * points at a red one. Both take their angles from a shared table of turns.
 */
#include "common/video_processor/bayer_order.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

using Text = Bastra::String;

FrameHandle rotated(const char* angle, const char* direction, const FrameHandle& frame) {
    return convertedBy("rotate", {{"Rotation", Text(angle)}, {"Direction", Text(direction)}}, frame);
}

/// Returns the position in the source of the pixel that is moved to `x`, `y`.
std::pair<unsigned, unsigned> sourceOf(int degrees, unsigned x, unsigned y, unsigned width, unsigned height) {
    // The width and height are those of the source. For a 5x3 picture turned by 90 degrees, the
    // new top left pixel comes from column 0, row 2, the old bottom left; for 270 degrees it comes
    // from column 4, row 0.
    if (degrees == 180)
        return {width - 1 - x, height - 1 - y};
    return degrees == 90 ? std::pair{y, height - 1 - x} : std::pair{width - 1 - y, x};
}

// Pairs the two settings with the clockwise angle they amount to, which is what sourceOf expects.
// A counter-clockwise 90 is therefore listed as 270.
struct Turn {
    const char* angle;
    const char* direction;
    int degrees;
};
constexpr Turn turns[] = {{"90", "Clockwise", 90},          {"90", "Counter-clockwise", 270},
                          {"180", "Clockwise", 180},        {"270", "Clockwise", 270},
                          {"270", "Counter-clockwise", 90}, {"180", "counter-clockwise", 180}};

TEST(Rotate, MovesEveryPixelToItsRotatedPosition) {
    const std::pair<VideoFormat, unsigned> formats[] = {{VideoFormat::Monochrome, 8},
                                                        {VideoFormat::Monochrome, 12},
                                                        {VideoFormat::Rgb24, 24},
                                                        {VideoFormat::Bgr32, 32}};
    // A failed ASSERT inside the lambda leaves only the lambda, not the test function.
    onEveryTarget([&] {
        for (const auto& [angle, direction, degrees] : turns)
            for (const auto& [format, depth] : formats)
                for (const auto& [width, height] : {std::pair{5u, 3u}, {40u, 33u}, {67u, 16u}, {32u, 70u}}) {
                    // Two extra bytes per row keep the source rows apart. They hold noise as well,
                    // so padding that slips into the result shows up as a mismatch.
                    const unsigned bytes = bytesPerPixel(format, depth), stride = width * bytes + 2;
                    const Pixels pixels = noise(stride * height);
                    const FrameHandle result =
                        rotated(angle, direction, testFrame(format, depth, width, stride, height, pixels));

                    // Quarter turns swap width and height; a half turn keeps them.
                    const bool isUpright = degrees == 180;
                    const unsigned newWidth = isUpright ? width : height,
                                   newHeight = isUpright ? height : width;
                    // After a quarter turn the rows are padded to a multiple of 8 pixels: a height
                    // of 3 gives rows of 8 pixels, or 24 bytes in RGB24. A half turn leaves no
                    // padding.
                    const unsigned newStride = (isUpright ? width : (height + 7) / 8 * 8) * bytes;
                    // Starts out as zeros, so the padding of the result must be zero too.
                    Pixels expected(newStride * newHeight);
                    for (unsigned y = 0; y < newHeight; ++y)
                        for (unsigned x = 0; x < newWidth; ++x) {
                            const auto [column, row] = sourceOf(degrees, x, y, width, height);
                            std::copy_n(&pixels[row * stride + column * bytes], bytes,
                                        &expected[y * newStride + x * bytes]);
                        }
                    ASSERT_EQ(pixelsOf(result), expected)
                        << degrees << " degrees, " << width << "x" << height;
                    const DataTypeHandle type = result->getDataType();
                    ASSERT_EQ(getStride(type), newStride);
                    ASSERT_EQ(getWidth(type), newWidth);
                    ASSERT_EQ(getOriginalWidth(type), newWidth);
                    ASSERT_EQ(getOriginalHeight(type), newHeight);
                }
    });
}

TEST(Rotate, AdjustsTheBayerOrderToTheRotatedPixels) {
    // Odd sizes matter because the new corner then falls on a different row or column of the Bayer
    // tile than with even sizes.
    for (const VideoFormat format :
         {VideoFormat::BayerGrbg, VideoFormat::BayerGbrg, VideoFormat::BayerRggb, VideoFormat::BayerBggr})
        for (const auto& [width, height] : {std::pair{4u, 4u}, {5u, 3u}, {4u, 3u}, {3u, 4u}}) {
            // Red samples are 1, all others are 0.
            const auto red = VideoProcessor::redSample(format);
            Pixels pixels;
            for (unsigned y = 0; y < height; ++y)
                for (unsigned x = 0; x < width; ++x)
                    pixels.push_back(x % 2 == red.column && y % 2 == red.row);
            for (const auto& [angle, direction, degrees] : turns) {
                const FrameHandle result =
                    rotated(angle, direction, testFrame(format, 8, width, width, height, pixels));
                // Looks up where the reported format claims red to be; the sample there must be
                // one of the marked ones.
                const auto turned = VideoProcessor::redSample(getVideoFormat(result->getDataType()));
                EXPECT_EQ(result->getPixel(turned.column, turned.row), 1)
                    << degrees << " degrees, " << width << "x" << height;
            }
        }
    // Names one result outright, because the loop uses redSample both to build and to check its
    // pictures. With 3 rows, the new corner is the green sample at column 0, row 2, followed by
    // blue on its right and red below, which is GBRG.
    const FrameHandle frame = testFrame(VideoFormat::BayerGrbg, 8, 5, 5, 3, Pixels(15));
    EXPECT_EQ(getVideoFormat(rotated("90", "Clockwise", frame)->getDataType()), VideoFormat::BayerGbrg);
}

} // namespace
