/*
 * Runs the "roi" filter on small numbered pictures and checks which pixels survive. Since a
 * sample's value tells its row and column, the expected output can be computed from the region
 * alone. The tests cover clamping and centering, the Bayer order at the new corner, frames with
 * skipped sensor columns, blackening instead of cropping, and formats whose pixels share chroma.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

using Settings = std::vector<Setting::Values::value_type>;

// A width or height of 0 stands for the rest of the frame, as the cases below show, so region(1,
// 0, 0, 0) only moves the corner.
Settings region(int x, int y, int width, int height, bool center = false, bool crop = true) {
    return {{"X-Offset", x},    {"Y-Offset", y},    {"Width", width},
            {"Height", height}, {"Center", center}, {"Crop", crop}};
}

/// Returns a picture in which each sample is its column plus 16 times its row.
FrameHandle numbered(VideoFormat format, unsigned width, unsigned height) {
    // Counts bytes rather than pixels, so both bytes of a 4:2:2 pixel get their own number. Values
    // stay unique only up to 16 samples per row and 16 rows.
    const unsigned samples = width * bytesPerPixel(format, 8);
    Pixels pixels;
    for (unsigned y = 0; y < height; ++y)
        for (unsigned x = 0; x < samples; ++x)
            pixels.push_back(static_cast<std::uint8_t>(16 * y + x));
    return testFrame(format, 8, width, samples, height, pixels);
}

TEST(Roi, CropsFramesToTheRegion) {
    // Centering ignores the offsets and rounds half a pixel up: (10 - 3) / 2 = 3.5 gives column 4.
    // An offset past the edge is pulled back to the last pixel, so 12, 9 gives 9, 7. A width of
    // 100 from column 4 is cut to 6, and a negative height acts like 0.
    const struct {
        Settings settings;
        unsigned x, y, width, height;
    } cases[] = {
        {{}, 0, 0, 10, 8},
        {region(0, 0, 3, 2, true), 4, 3, 3, 2},
        {region(9, 7, 3, 2, true), 4, 3, 3, 2},
        {region(5, 5, 0, 0, true), 0, 0, 10, 8},
        {region(12, 9, 0, 0), 9, 7, 1, 1},
        {region(4, 3, 100, 2), 4, 3, 6, 2},
        {region(-3, 1, 2, -1), 0, 1, 2, 7},
    };
    for (const auto& [settings, x, y, width, height] : cases) {
        const FrameHandle result = convertedBy("roi", settings, numbered(VideoFormat::Monochrome, 10, 8));
        Pixels expected;
        for (unsigned row = y; row < y + height; ++row)
            for (unsigned column = x; column < x + width; ++column)
                expected.push_back(static_cast<std::uint8_t>(16 * row + column));
        EXPECT_EQ(pixelsOf(result), expected);
        EXPECT_TRUE(result->getDataType()->equals(
            VideoDataType::create(8, width, width, height, VideoFormat::Monochrome)));
    }
}

TEST(Roi, AdjustsTheBayerOrderToTheNewCorner) {
    // The rows of GRBG alternate between G R and B G. Dropping one column makes the corner R G
    // over G B, which is RGGB, while even offsets leave the order alone.
    const struct {
        int x, y;
        VideoFormat format;
    } cases[] = {{2, 2, VideoFormat::BayerGrbg},
                 {1, 0, VideoFormat::BayerRggb},
                 {0, 1, VideoFormat::BayerBggr},
                 {1, 1, VideoFormat::BayerGbrg}};
    for (const auto& [x, y, format] : cases)
        EXPECT_EQ(
            getVideoFormat(convertedBy("roi", region(x, y, 0, 0), numbered(VideoFormat::BayerGrbg, 4, 4))
                               ->getDataType()),
            format);
}

TEST(Roi, InterpretsOffsetsAndSizesInSensorPixels) {
    const FrameHandle frame = numbered(VideoFormat::Monochrome, 10, 8);
    DataType& type = *frame->getDataType();
    // Every second column is sent, and every row.
    type.getMutableAttribute(DataType::Attribute::ReductionBitMask) = std::uint64_t(0xFFFFFFFF55555555);
    // The 10 transmitted columns stand for 20 sensor columns, so offset 6 and width 8 select
    // columns 3 to 6 of the picture.
    setOriginalWidth(type, 20);
    const FrameHandle result = convertedBy("roi", region(6, 1, 8, 2), frame);
    EXPECT_EQ(pixelsOf(result), (Pixels{0x13, 0x14, 0x15, 0x16, 0x23, 0x24, 0x25, 0x26}));
    // The original size is counted in sensor pixels too, hence 8 although only 4 columns are left.
    EXPECT_EQ(getOriginalWidth(result->getDataType()), 8);
    EXPECT_EQ(getOriginalHeight(result->getDataType()), 2);
}

TEST(Roi, BlackensPixelsOutsideTheRegion) {
    // Black means 0 for luma but 128 for chroma, and the position of the chroma byte depends on
    // the format. Pixel 2 of a 4:2:2 row starts at sample 4, hence 0x14.
    const struct {
        VideoFormat format;
        Pixels pixels;
    } cases[] = {
        {VideoFormat::Monochrome, {0, 0, 0, 0, 0, 0, 0x12, 0x13, 0, 0, 0, 0}},
        {VideoFormat::YCbCr422Bt601, {0,    128,  0,    128,  0, 128, 0, 128, 0, 128, 0, 128,
                                      0x14, 0x15, 0x16, 0x17, 0, 128, 0, 128, 0, 128, 0, 128}},
        {VideoFormat::Uyv422, {128,  0,    128,  0,    128, 0, 128, 0, 128, 0, 128, 0,
                               0x14, 0x15, 0x16, 0x17, 128, 0, 128, 0, 128, 0, 128, 0}},
    };
    for (const auto& [format, expected] : cases) {
        const FrameHandle frame = numbered(format, 4, 3);
        const FrameHandle result = convertedBy("roi", region(2, 1, 2, 1, false, false), frame);
        EXPECT_EQ(pixelsOf(result), expected);
        EXPECT_TRUE(result->getDataType()->equals(frame->getDataType()));
    }
}

TEST(Roi, KeepsPixelPairsThatShareChromaTogether) {
    // An odd start moves down to its pair, and an odd width grows to a full pair: x = 2 with width
    // 1 keeps 2 pixels. The last of the 7 columns has no partner, so a region that reaches it may
    // have an odd width.
    const struct {
        int x, width;
        unsigned first, pixels;
    } cases[] = {{1, 2, 0, 2}, {3, 0, 2, 5}, {2, 1, 2, 2}, {6, 1, 6, 1}};
    for (const auto& [x, width, first, pixels] : cases) {
        const FrameHandle result =
            convertedBy("roi", region(x, 0, width, 1), numbered(VideoFormat::YCbCr422Bt601, 7, 1));
        EXPECT_EQ(getWidth(result->getDataType()), pixels);
        EXPECT_EQ(pixelsOf(result).front(), 2 * first);
    }
}

} // namespace
