/*
 * Tests the debayer step by comparing it with direct calls of VideoProcessor::convertBayerToRgb().
 * This checks how the settings are translated into arguments, not the conversion itself. mosaic()
 * supplies small input frames, process() replaces the frame handle it is given, and
 * outputDataType() must announce the same type without seeing a frame.
 */
#include "common/data/video_data_type.h"
#include "common/video_processor/bayer_to_rgb.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Common;

namespace {

using Text = Bastra::String;

/// 8 x 6 pixels of all values.
FrameHandle mosaic(VideoFormat format, std::uint32_t bitDepth) {
    // A row has 8 pixels, which take two bytes each above 8 bits.
    const std::uint32_t stride = bitDepth > 8 ? 16 : 8;
    const auto buffer = Buffer::create(stride * 6);
    std::uint8_t* const data = buffer->getData();
    // For deep frames the odd bytes are the high ones. i % 16 limits them to 15, so a 12-bit
    // sample never exceeds 0xFFF. The other bytes wrap around at 256: i = 8 gives 296, stored as
    // 40.
    for (std::uint32_t i = 0; i < stride * 6; ++i)
        data[i] = static_cast<std::uint8_t>(bitDepth > 8 && i % 2 ? i % 16 : i * 37);
    return Frame::create(VideoDataType::create(bitDepth, 8, stride, 6, format), buffer, Timestamp(), 0);
}

TEST(Debayer, DescribesItsSettings) {
    const auto filter = filterStep("debayer");
    // The entry after the slash agrees with the value that applies when the setting is left out:
    // the cases below expect low quality and the frame's own format then.
    EXPECT_EQ(choicesOf(filter, "Quality"), "High, Low, /Low");
    EXPECT_EQ(choicesOf(filter, "Bayer Format"), "Auto, GBRG, RGGB, BGGR, GRBG, /Auto");

    const Setting::DisplayOrder order(filter.settingsInfo());
    std::string names;
    for (const auto& [name, description] : order.list())
        names += std::string(name.c_str()) + ", ";
    // The names are joined in display order, so a changed order fails as well as a changed name.
    EXPECT_EQ(names, "Quality, Bayer Format, Convert To 48-bit RGB, Preserve Original Pixel Values, ");
}

TEST(Debayer, ConvertsFramesAccordingToItsSettings) {
    struct Case {
        VideoFormat format;
        std::uint32_t bitDepth;
        std::vector<Setting::Values::value_type> settings;
        // The number that the converter takes for the pattern: 1 is GRBG, 2 GBRG, 3 RGGB and 4
        // BGGR.
        int order;
        bool highQuality = false;
        int outputBitDepth = 24;
        bool keepValues = false;
    };
    const Setting::Values::value_type deep{"Convert To 48-bit RGB", true};
    const Setting::Values::value_type preserve{"Preserve Original Pixel Values", true};
    // A chosen Bayer format overrides that of the frame, and a monochrome frame without a choice
    // is treated as GRBG. Values are case-sensitive: "bggr" isn't recognized, so the RGGB of the
    // frame applies, and "high" leaves the quality low.
    const Case cases[] = {
        {VideoFormat::Monochrome, 8, {}, 1},
        {VideoFormat::BayerRggb, 8, {}, 3},
        {VideoFormat::BayerRggb, 8, {{"Bayer Format", Text("BGGR")}}, 4},
        {VideoFormat::Monochrome, 8, {{"Bayer Format", Text("GBRG")}}, 2},
        {VideoFormat::BayerRggb, 8, {{"Bayer Format", Text("GRBG")}}, 1},
        {VideoFormat::BayerGbrg, 8, {{"Bayer Format", Text("RGGB")}}, 3},
        {VideoFormat::BayerRggb, 8, {{"Bayer Format", Text("bggr")}}, 3},
        {VideoFormat::BayerBggr, 8, {{"Quality", Text("High")}}, 4, true},
        {VideoFormat::BayerBggr, 8, {{"Quality", Text("high")}}, 4},
        {VideoFormat::BayerGrbg, 12, {deep}, 1, false, 48},
        {VideoFormat::BayerGrbg, 12, {deep, preserve}, 1, false, 48, true},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(&test - cases);
        auto filter = filterStep("debayer", test.settings);
        const FrameHandle input = mosaic(test.format, test.bitDepth);
        const FrameHandle expected = VideoProcessor::convertBayerToRgb(
            test.outputBitDepth, input, test.highQuality, test.keepValues, &test.order,
            [](std::uint64_t size) { return Buffer::create(size); });

        // Works on a second handle because process() replaces it, while the input is still needed
        // for its data type.
        FrameHandle frame = input;
        filter.process(frame);
        EXPECT_TRUE(frame->getDataType()->equals(expected->getDataType()));
        EXPECT_TRUE(filter.outputDataType(input->getDataType())->equals(expected->getDataType()));
        // Stops here if the sizes differ, as the comparison below reads the expected size from
        // both buffers.
        ASSERT_EQ(frame->getBuffer()->getSize(), expected->getBuffer()->getSize());
        EXPECT_EQ(std::memcmp(frame->getBuffer()->getData(), expected->getBuffer()->getData(),
                              expected->getBuffer()->getSize()),
                  0);
    }
}

TEST(Debayer, PassesColorFramesThroughWithoutCopying) {
    const FrameHandle input = Frame::create(VideoDataType::create(24, 4, 12, 2, VideoFormat::Rgb24),
                                            Buffer::create(24), Timestamp(), 0);
    auto filter = filterStep("debayer", {{"Convert To 48-bit RGB", true}});
    FrameHandle frame = input;
    filter.process(frame);
    // The handles must refer to the same buffer. The 48-bit setting is on to show that it doesn't
    // affect frames that are already in color.
    EXPECT_EQ(frame->getBuffer(), input->getBuffer());
    EXPECT_TRUE(filter.outputDataType(input->getDataType())->equals(input->getDataType()));
}

TEST(Debayer, RejectsPackedFramesAndUnsupportedFormats) {
    auto filter = filterStep("debayer");
    FrameHandle frame = mosaic(VideoFormat::BayerRggb, 12);
    // Marks the finished frame as packed, which mosaic() can't do. Both the conversion and the
    // question for the output type must then refuse it.
    frame->getDataType()->getMutableAttribute(DataType::Attribute::PackType) = std::uint32_t(1);
    const char* const expectedError = "Video format \"Bayer RGGB 12-bit 8x6\" not supported.";
    EXPECT_EQ(raisedText([&] { filter.process(frame); }), expectedError);
    EXPECT_EQ(raisedText([&] { filter.outputDataType(frame->getDataType()); }), expectedError);

    frame = mosaic(VideoFormat::Yuv422, 8);
    EXPECT_EQ(raisedText([&] { filter.process(frame); }), "The specified frame is not in a Bayer format");

    auto deep = filterStep("debayer", {{"Convert To 48-bit RGB", true}});
    frame = mosaic(VideoFormat::BayerRggb, 8);
    // The output type is announced from the settings even though 8-bit input can't be converted to
    // 48 bits. Only process() reports that, so an announced type is no promise that the conversion
    // works.
    EXPECT_EQ(getVideoFormat(deep.outputDataType(frame->getDataType())), VideoFormat::Rgb48);
    EXPECT_EQ(raisedText([&] { deep.process(frame); }), "Unsupported input and/or output bit depths");
}

} // namespace
