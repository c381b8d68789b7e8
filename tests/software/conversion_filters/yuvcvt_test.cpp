/*
 * Checks that the "yuvcvt" filter picks the right source format and output depth. The expected
 * pictures come from calling the conversion functions directly on a frame labelled with the format
 * that should take effect, so the color arithmetic itself is not checked here. Color frames must
 * pass through untouched, while gray ones are refused.
 */
#include "common/video_processor/yuv_422.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

using namespace Common;

namespace {

using Text = Bastra::String;

const Setting::Values::value_type deep{"Convert To 48-bit RGB", true};
const Setting::Values::value_type preserve{"Preserve Original Pixel Values", true};

TEST(YuvConversion, UsesTheFormatOfTheFrameUnlessOverridden) {
    const auto frameOf = [](VideoFormat format, unsigned depth) {
        // The noise is created once, so the input and its relabelled twin hold the same bytes. The
        // size covers 2 rows of 33 pixels with up to 4 bytes each.
        static const Pixels pixels = noise(2 * 4 * 33);
        Pixels samples = pixels;
        // Clears the upper half of every second byte, the high byte of a little-endian sample, to
        // keep 12-bit values at 4095 or below.
        for (std::size_t i = 1; depth > 8 && i < samples.size(); i += 2)
            samples[i] %= 16;
        return testFrame(format, depth, 33, 33 * bytesPerPixel(format, depth), 2, samples);
    };
    // A format in the settings replaces that of the frame, but "RGB24" is no YUV format and leaves
    // the frame's own in place.
    const struct {
        VideoFormat format;
        std::vector<Setting::Values::value_type> settings;
        VideoFormat effective;
    } cases[] = {
        {VideoFormat::YCbCr422Bt709, {}, VideoFormat::YCbCr422Bt709},
        {VideoFormat::Yuv422, {{"Format", Text("CbYCr 4:2:2 [BT.601]")}}, VideoFormat::CbYCr422Bt601},
        {VideoFormat::Uyv422, {{"Format", Text("Auto")}}, VideoFormat::Uyv422},
        {VideoFormat::Uyv422, {{"Format", Text("RGB24")}}, VideoFormat::Uyv422},
    };
    for (const auto& [format, settings, effective] : cases)
        for (const unsigned depth : {8u, 12u}) {
            const FrameHandle input = frameOf(format, depth), meant = frameOf(effective, depth);
            const FrameHandle rgb24 = VideoProcessor::convertYuvToRgb(meant);
            const FrameHandle result = convertedBy("yuvcvt", settings, input);
            EXPECT_EQ(pixelsOf(result), pixelsOf(rgb24));
            EXPECT_TRUE(result->getDataType()->equals(rgb24->getDataType()));

            auto more = settings;
            more.push_back(deep);
            // 48-bit output is normally stretched to 16 bits; with the second option it keeps the
            // depth of the input, 8 or 12.
            EXPECT_EQ(pixelsOf(convertedBy("yuvcvt", more, input)),
                      pixelsOf(VideoProcessor::convertYuvToRgb48(meant, 16)));
            more.push_back(preserve);
            EXPECT_EQ(pixelsOf(convertedBy("yuvcvt", more, input)),
                      pixelsOf(VideoProcessor::convertYuvToRgb48(meant, depth)));
        }
}

TEST(YuvConversion, PassesColorFramesThroughAndRejectsOtherFormats) {
    const FrameHandle rgb = testFrame(VideoFormat::Rgb24, 24, 2, 6, 1, noise(6));
    // Even with 48-bit output requested, the same buffer comes back.
    EXPECT_EQ(convertedBy("yuvcvt", {deep}, rgb)->getBuffer(), rgb->getBuffer());
    const FrameHandle gray = testFrame(VideoFormat::Monochrome, 8, 2, 2, 1, noise(2));
    EXPECT_EQ(raisedText([&] { convertedBy("yuvcvt", {}, gray); }),
              "Video format \"Monochrome 8-bit 2x1\" not supported.");
    // The gray frame would be refused as well, so this message shows that the setting is examined
    // first.
    EXPECT_EQ(raisedText([&] {
                  convertedBy("yuvcvt", {{"Format", Text("4:2:2")}}, gray);
              }),
              "Can't determine video format from string \"4:2:2\".");
}

} // namespace
