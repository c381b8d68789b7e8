/*
 * Checks the sizes, strides and errors of the "scale" filter, but not the scaled pixel values,
 * which is why noise is good enough as input. Sizes are given either as percentages of the input
 * or as pixels, depending on a flag in the settings. A size that changes nothing must hand back
 * the very same buffer.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

FrameHandle frameOf(VideoFormat format, unsigned depth, unsigned width, unsigned height) {
    const unsigned stride = width * bytesPerPixel(format, depth);
    return testFrame(format, depth, width, stride, height, noise(stride * height));
}

std::vector<Setting::Values::value_type> settings(int width, int height, bool isPercent) {
    return {{"Horizontal Resolution", width},
            {"Vertical Resolution", height},
            {"Resolutions are Percentages", isPercent}};
}

TEST(Scale, ScalesFramesToTheSizeInTheSettings) {
    // Percentages are cut off, not rounded: 50 percent of 7 rows gives 3. 29 percent of 100 gives
    // 28, as 100 * 0.29 is slightly below 29 in doubles, and 1 percent of 50 rows still leaves one
    // row. A 4:2:2 width of 21 becomes 22 to complete the pair, but an unchanged odd width of 41
    // stays.
    const struct {
        VideoFormat format;
        unsigned width, height;
        int horizontal, vertical;
        bool isPercent;
        unsigned newWidth, newHeight, stride;
    } cases[] = {
        {VideoFormat::Rgb24, 1001, 7, 30, 50, true, 300, 3, 900},
        {VideoFormat::Monochrome, 641, 481, 50, 50, true, 320, 240, 320},
        {VideoFormat::Monochrome, 100, 50, 29, 1, true, 28, 1, 28},
        {VideoFormat::BayerRggb, 40, 30, 200, 100, true, 80, 30, 80},
        {VideoFormat::Rgb24, 40, 30, 102, 76, false, 102, 76, 306},
        {VideoFormat::YCbCr422Bt601, 42, 30, 50, 50, true, 22, 15, 44},
        {VideoFormat::YCbCr422Bt601, 41, 30, 100, 50, true, 41, 15, 82},
    };
    for (const auto& [format, width, height, horizontal, vertical, isPercent, newWidth, newHeight, stride] :
         cases) {
        const FrameHandle input = frameOf(format, format == VideoFormat::Rgb24 ? 24 : 8, width, height);
        const DataTypeHandle type =
            convertedBy("scale", settings(horizontal, vertical, isPercent), input)->getDataType();
        EXPECT_EQ(getWidth(type), newWidth);
        EXPECT_EQ(getHeight(type), newHeight);
        EXPECT_EQ(getStride(type), stride);
        // The original size keeps describing the input, whatever the new size is.
        EXPECT_EQ(getOriginalWidth(type), width);
        EXPECT_EQ(getOriginalHeight(type), height);
    }
}

TEST(Scale, PassesFramesThroughIfTheSizeMatches) {
    const FrameHandle input = frameOf(VideoFormat::Monochrome, 8, 6, 4);
    EXPECT_EQ(convertedBy("scale", settings(100, 100, true), input)->getBuffer(), input->getBuffer());
    EXPECT_EQ(convertedBy("scale", settings(6, 4, false), input)->getBuffer(), input->getBuffer());
}

TEST(Scale, RejectsInvalidSizesAndUnsupportedFormats) {
    const FrameHandle input = frameOf(VideoFormat::Monochrome, 12, 6, 4);
    // The percentages apply to the 6x4 input, so 50 percent is reported as 3 pixels.
    const auto errorFor = [&](int width, int height, bool isPercent) {
        return raisedText([&] { convertedBy("scale", settings(width, height, isPercent), input); });
    };
    EXPECT_EQ(errorFor(0, 5, false), "Frames can't be scaled to 0 x 5 pixels.");
    EXPECT_EQ(errorFor(50, -1, true), "Frames can't be scaled to 3 x -1 pixels.");
    // Either side alone would be acceptable to an int, but 32768 x 32768 pixels of two bytes take
    // 2^31 bytes, one more than a signed 32-bit number can hold.
    EXPECT_EQ(errorFor(32768, 32768, false), "Frames can't be scaled to 32768 x 32768 pixels.");
    // 6 * 2147483647 exceeds 32 bits, so the exact numbers in the message also show that the
    // percentage is computed without overflow.
    EXPECT_EQ(errorFor(2147483647, 2147483647, true),
              "Frames can't be scaled to 128849018 x 85899345 pixels.");
    for (const VideoFormat format : {VideoFormat::Rgb30, VideoFormat::Bgr30})
        EXPECT_NE(
            raisedText([&] { convertedBy("scale", {}, frameOf(format, 32, 6, 4)); }).find("not supported."),
            std::string::npos);
}

} // namespace
