/*
 * Checks how a white balance is measured from a frame and stored in a conversion. GainSettings
 * derives gains from the pixels, ConversionSettings turns them into named values, and
 * BalancedConversion puts these into a sequence of steps. The tests follow that path, including
 * frames that can't be measured and a sequence that is saved and read back.
 */
#include "common/video_processor/color_balance.h"

#include "common/data/archive.h"
#include "common/data/video_data_type.h"
#include "common/video_processor/lut_setting_names.h"
#include "tests/raised_text.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <sstream>
#include <string>
#include <vector>

using namespace Common;
using namespace Common::ColorBalance;

namespace {

/// Returns a frame with two rows of two equal pixels. Each row has a byte of padding, which must be ignored.
FrameHandle colorFrame(VideoFormat format, const std::vector<std::uint8_t>& pixel) {
    // The extra byte per row is set to 255 below, so counting it as a pixel would distort the
    // measured colors.
    const unsigned stride = 2 * pixel.size() + 1;
    const BufferHandle buffer = Buffer::create(2 * stride);
    std::uint8_t* byte = buffer->getData();
    for (int row = 0; row < 2; ++row) {
        for (int x = 0; x < 2; ++x)
            byte = std::copy(pixel.begin(), pixel.end(), byte);
        *byte++ = 255;
    }
    return Frame::create(VideoDataType::create(8 * pixel.size(), 2, stride, 2, format), buffer, Timestamp(),
                         0);
}

/// Returns a sequence in which each letter is the name of a step. '*' is a balancing step.
Conversion::Sequence sequence(const std::string& steps) {
    // Repeated letters would give equal steps, so a test needs different ones to notice a wrong
    // order.
    Conversion::Sequence result;
    for (const char step : steps)
        result.push_back(Conversion::Step(step == '*' ? std::string("rgbmap") : std::string(1, step)));
    return result;
}

} // namespace

TEST(ColorBalance, CalculatesGainsThatMatchRedAndBlueToGreen) {
    // Each gain is green divided by the color: 200 / 100 = 2 for red and 200 / 50 = 4 for blue. If
    // one color is zero, both gains stay at 1, even the one that could be calculated. The fourth
    // byte of 32-bit pixels has no influence.
    const struct {
        VideoFormat format;
        std::vector<std::uint8_t> pixel;
        double red, blue;
    } cases[] = {
        {VideoFormat::Rgb24, {100, 200, 50}, 2, 4},     {VideoFormat::Bgr24, {50, 200, 100}, 2, 4},
        {VideoFormat::Rgb32, {100, 200, 50, 77}, 2, 4}, {VideoFormat::Bgr32, {50, 200, 100, 77}, 2, 4},
        {VideoFormat::Rgb24, {90, 90, 90}, 1, 1},       {VideoFormat::Rgb24, {0, 0, 0}, 1, 1},
        {VideoFormat::Rgb24, {0, 200, 50}, 1, 1},       {VideoFormat::Rgb24, {100, 0, 50}, 1, 1},
    };
    for (const auto& [format, pixel, red, blue] : cases) {
        SCOPED_TRACE(testing::Message() << "format " << int(format) << " " << testing::PrintToString(pixel));
        const GainSettings gains(colorFrame(format, pixel));
        EXPECT_DOUBLE_EQ(gains.red(), red);
        EXPECT_DOUBLE_EQ(gains.green(), 1);
        EXPECT_DOUBLE_EQ(gains.blue(), blue);
    }
}

TEST(ColorBalance, RejectsFramesItCannotMeasure) {
    const auto measure = [](FrameHandle frame) { return raisedText([&] { GainSettings gains(frame); }); };
    EXPECT_EQ(measure(colorFrame(VideoFormat::Monochrome, {1})), "Unsupported data type.");
    EXPECT_EQ(measure(colorFrame(VideoFormat::BayerGrbg, {1})), "Unsupported data type.");
    // The rows should have more pixels than they can contain.
    EXPECT_NE(measure(colorFrame(VideoFormat::Rgb32, {1, 2, 3})), "");
    EXPECT_NE(measure({}), "");
}

TEST(ColorBalance, ReplacesTheLastBalancingStep) {
    const GainSettings gains(colorFrame(VideoFormat::Rgb24, {100, 200, 50}));
    const Setting::Values settings = ConversionSettings(gains).settings();
    ASSERT_EQ(settings.size(), 3u);
    EXPECT_EQ(boost::get<double>(settings.find("Red Gain")->second), 2.0);
    EXPECT_EQ(boost::get<double>(settings.find("Green Gain")->second), 1.0);
    EXPECT_EQ(boost::get<double>(settings.find("Blue Gain")->second), 4.0);

    const struct {
        const char *old, *before, *after;
    } cases[] = {{"", "", ""}, {"AB", "AB", ""}, {"A*B", "A", "B"}, {"*", "", ""}, {"A*B*C", "A*B", "C"}};
    for (const auto& [old, before, after] : cases) {
        SCOPED_TRACE(old);
        Conversion::Sequence expected = sequence(before);
        // The new step takes the position of the old one, between the steps before and after it.
        expected.push_back({"rgbmap", settings, false});
        for (const Conversion::Step& step : sequence(after))
            expected.push_back(step);
        EXPECT_TRUE(BalancedConversion(CleanConversion(sequence(old)), settings).conversion() == expected);
    }
}

TEST(ColorBalance, CanStoreTheBalanceOfABlackFrame) {
    // Dividing zero by zero would give NaN, which is not equal even to itself, so the comparison
    // at the end would fail. The neutral gains of 1 survive the round trip.
    const GainSettings gains(colorFrame(VideoFormat::Rgb24, {0, 0, 0}));
    const Conversion::Sequence balanced =
        BalancedConversion(CleanConversion(), ConversionSettings(gains).settings()).conversion();
    std::stringstream text;
    // The archive is a temporary object, so it is finished before the same stream is read.
    boost::archive::text_oarchive(text) << balanced;
    Conversion::Sequence restored;
    boost::archive::text_iarchive(text) >> restored;
    EXPECT_TRUE(restored == balanced);
}

TEST(ColorBalance, NamesGainSettingsAndRejectsInvalidPlanes) {
    EXPECT_EQ(Lut::gainSettingName(""), "Gain");
    // Planes count from 0, so with red, green and blue the index 3 is the first invalid one.
    EXPECT_EQ(raisedText([] { Lut::planeGainSettingName(3); }),
              "Invalid plane index for color lut conversion settings");
}
