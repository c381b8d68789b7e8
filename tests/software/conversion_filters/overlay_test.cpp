/*
 * Draws captions and times on plain frames with the captionoverlay and tsoverlay filters and
 * examines the resulting pixels. Written measures where text appeared and how much of it, and
 * other tests count pixels of the exact text color or check the black band that is added for text
 * outside the picture. Times are checked by comparison with a caption that holds the expected
 * text, so those tests rely on the caption filter being correct. The last test edits the file that
 * supplies the defaults of tsoverlay and removes it again.
 */
#include "common/system/profile_file.h"
#include "common/system/raise.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <QFile>

#include <limits>

using namespace Common;

namespace {

using Settings = std::vector<Setting::Values::value_type>;
using Text = Bastra::String;

constexpr unsigned width = 400, height = 200;
const std::uint8_t gray = 90;

FrameHandle grayFrame() {
    return testFrame(VideoFormat::Monochrome, 8, width, width, height, Pixels(width * height, gray));
}

/// The columns and rows in which something was drawn on the gray picture or on the black band.
struct Written {
    // The limits start reversed, so the first drawn pixel sets all four. 1000 exceeds any row
    // here, including those of an added band.
    unsigned left = width, right = 0, top = 1000, bottom = 0;
    std::uint64_t ink = 0;

    // The band covers the rows from bandStart up to but not including bandEnd. If both are equal
    // there is no band, and gray is expected everywhere.
    Written(const Pixels& pixels, unsigned bandStart, unsigned bandEnd) {
        for (unsigned i = 0; i < pixels.size(); ++i) {
            const unsigned x = i % width, y = i / width;
            const std::uint8_t paper = y >= bandStart && y < bandEnd ? 0 : gray;
            if (pixels[i] == paper)
                continue;
            // Ink is scaled so that a white pixel counts 255 on gray as well as on black: 165 *
            // 255 / 165 or 255 * 255 / 255. The text must be brighter than its background, as a
            // negative difference would wrap around in unsigned arithmetic.
            ink += (pixels[i] - paper) * 255U / (255U - paper);
            left = std::min(left, x), right = std::max(right, x);
            top = std::min(top, y), bottom = std::max(bottom, y);
        }
    }
};

TEST(CaptionOverlay, DrawsTheCompleteTextAtEveryPosition) {
    // 20 points at 4/3 rows per point are 26.7, so the band has 27 rows.
    constexpr unsigned band = 27, offset = 12;
    std::uint64_t ink = 0;
    for (const char* horizontal : {"Left", "Center", "Right"})
        for (const char* vertical : {"Top", "Bottom", "Above", "Below"}) {
            SCOPED_TRACE(text(horizontal, " ", vertical));
            // Comparing with a std::string compares the characters, whereas two C strings would
            // compare as pointers.
            const bool isAbove = vertical == std::string("Above"), isBelow = vertical == std::string("Below");
            const Settings settings{{"Text", Text("Ägypten")},          {"Size", 20},
                                    {"Horizontal", Text(horizontal)},   {"Vertical", Text(vertical)},
                                    {"Horizontal Offset", int(offset)}, {"Vertical Offset", int(offset)}};
            const FrameHandle frame = convertedBy("captionoverlay", settings, grayFrame());
            const unsigned rows = getHeight(frame->getDataType());
            ASSERT_EQ(rows, height + (isAbove || isBelow ? band : 0));
            // For text within the picture, rows equals height and the band is empty.
            const unsigned bandStart = isBelow ? height : 0, bandEnd = bandStart + (rows - height);
            const Written written(pixelsOf(frame), bandStart, bandEnd);

            // Smooth edges are rounded a little differently over black.
            ink = ink ? ink : written.ink;
            EXPECT_NEAR(double(written.ink), double(ink), 0.02 * double(ink));
            // The text is about 112 pixels wide, so its middle lies 56 pixels from its edge: near
            // 68 on the left and 332 on the right. Centered text ignores the horizontal offset.
            const unsigned middle = (written.left + written.right) / 2;
            EXPECT_NEAR(middle,
                        horizontal == std::string("Center") ? width / 2
                        : horizontal == std::string("Left") ? offset + 56
                                                            : width - offset - 56,
                        4);
            // The vertical offset widens the permitted margin only within the picture, not in a
            // band.
            if (isBelow || vertical == std::string("Bottom"))
                EXPECT_LT(rows - written.bottom, isBelow ? 6 : 6 + offset);
            else
                EXPECT_LT(written.top, isAbove ? 8 : 8 + offset);
        }
}

TEST(CaptionOverlay, AdjustsTheBayerOrderIfTheBandShiftsTheImage) {
    // A band of 19 rows above moves the picture to an odd row, so the new first row has the phase
    // of a GB row and the order becomes GBRG. 16 rows keep the phase, and a band below moves
    // nothing.
    const struct {
        const char* vertical;
        int size; // 14 points are 19 rows, 12 are 16
        VideoFormat expected;
    } cases[] = {{"Above", 14, VideoFormat::BayerGbrg},
                 {"Above", 12, VideoFormat::BayerRggb},
                 {"Below", 14, VideoFormat::BayerRggb}};
    for (const auto& [vertical, size, expected] : cases) {
        const FrameHandle frame =
            testFrame(VideoFormat::BayerRggb, 8, width, width, height, Pixels(width * height));
        const Settings settings{{"Text", Text("H")}, {"Size", size}, {"Vertical", Text(vertical)}};
        EXPECT_EQ(getVideoFormat(convertedBy("captionoverlay", settings, frame)->getDataType()), expected)
            << vertical << size;
    }
}

TEST(CaptionOverlay, DrawsTheTextColorInEachFormat) {
    // Gray formats get the mean of the color, (200 + 100 + 50) / 3 = 116, or 116 * 16 = 1856 at 12
    // bits. YCbCr formats get it as brightness and keep their color bytes. Rgb30 repeats the top
    // bits of each channel, so 200 becomes 200 * 4 + 3 = 803. Alpha bytes and the two spare bits
    // of Rgb30 stay unchanged.
    const struct {
        VideoFormat format;
        unsigned depth;
        Pixels paper, ink;
    } cases[] = {
        {VideoFormat::Monochrome, 8, {7}, {116}},
        {VideoFormat::Monochrome, 12, words({7}), words({1856})},
        {VideoFormat::BayerRggb, 8, {7}, {116}},
        {VideoFormat::Rgb24, 24, {7, 8, 9}, {200, 100, 50}},
        {VideoFormat::Bgr32, 32, {7, 8, 9, 10}, {50, 100, 200, 10}},
        {VideoFormat::Argb, 32, {10, 7, 8, 9}, {10, 200, 100, 50}},
        {VideoFormat::Rgb48, 48, words({7, 8, 9}), words({200 * 257, 100 * 257, 50 * 257})},
        {VideoFormat::Rgb30, 32, {0, 0, 0, 0xC0}, {803 & 255, 803 >> 8 | (401 & 63) << 2, 0x86, 0xCC}},
        {VideoFormat::YCbCr422Bt601, 8, {7, 80}, {116, 80}},
        {VideoFormat::CbYCr422Bt709, 8, {80, 7}, {80, 116}},
    };
    // Large letters have wide strokes, so that many pixels are fully covered and show the exact
    // color.
    const Settings settings{
        {"Text", Text("HHH")}, {"Size", 100}, {"Color", Color(200, 100, 50)}, {"Font", Text("Arial")}};
    for (const auto& [format, depth, paper, ink] : cases) {
        SCOPED_TRACE(videoFormatToString(format));
        const std::size_t bytes = paper.size();
        Pixels pixels;
        for (unsigned i = 0; i < width * height; ++i)
            pixels.insert(pixels.end(), paper.begin(), paper.end());
        const Pixels result =
            pixelsOf(convertedBy("captionoverlay", settings,
                                 testFrame(format, depth, width, unsigned(width * bytes), height, pixels)));
        // Pixels on smooth edges match neither color and are counted in neither number.
        unsigned covered = 0, untouched = 0;
        for (std::size_t i = 0; i < result.size(); i += bytes) {
            covered += std::equal(ink.begin(), ink.end(), &result[i]);
            untouched += std::equal(paper.begin(), paper.end(), &result[i]);
        }
        EXPECT_GT(covered, 3000);
        EXPECT_GT(untouched, 50000);
    }
}

TEST(CaptionOverlay, AddsABlackBandForTextOutsideTheImage) {
    // The rows are the 48 of the picture plus a band of 19 for 14 points or 27 for 20 points.
    for (const auto& [size, rows] : {std::pair(14, 67U), std::pair(20, 75U)}) {
        const FrameHandle frame =
            convertedBy("captionoverlay", {{"Text", Text(" ")}, {"Vertical", Text("Above")}, {"Size", size}},
                        testFrame(VideoFormat::CbYCr422Bt601, 8, 64, 130, 48, Pixels(130 * 48, 200)));
        ASSERT_EQ(getHeight(frame->getDataType()), rows);
        const Pixels pixels = pixelsOf(frame);
        // Rows take 130 bytes, but only 64 * 2 = 128 hold pixels, so the last two are not
        // compared. Black has the color bytes 128 at even positions and the brightness 0 at odd
        // ones.
        for (unsigned y = 0; y < rows; ++y)
            for (unsigned x = 0; x < 128; ++x)
                ASSERT_EQ(pixels[y * 130 + x], y >= rows - 48 ? 200 : x % 2 ? 0 : 128);
    }
}

/// The picture must be the same as one with the expected text as its caption.
TEST(TimeOverlay, WritesTheTimeInEveryFormat) {
    // The time is 17:45:45.6789012 UTC, so a precision of 0 rounds up to 46 seconds.
    const std::int64_t ticks = 133'722'783'456'789'012, second = Timestamp::ticksPerSecond;
    const struct {
        const char* format;
        int precision;
        std::string expected;
    } cases[] = {
        {"Local", 3, Timestamp(ticks).toLocalString(3).c_str()},
        {"UTC", 0, "2024-10-01 17:45:46"},
        {"UTC", 6, "2024-10-01 17:45:45.678901"},
        {"Julian", 5, "2460585.24011"},
        {"UTC Day-of-Year", 0, "Day 275 - 17:45:46"},
        {"Elapsed (HH::MM::SS)", 1, "25:00:01.5"},
        {"Elapsed (Seconds)", 2, "90001.50"},
    };
    for (const auto& [format, precision, expected] : cases)
        for (const char* vertical : {"Top", "Below"}) {
            SCOPED_TRACE(expected);
            const Settings location{{"Vertical", Text(vertical)}};
            Settings settings = location;
            settings.push_back({"Format", Text(format)});
            settings.push_back({"Precision", precision});
            FrameHandle frame = grayFrame();
            frame->setTimestamp(Timestamp(ticks));
            auto filter = filterStep("tsoverlay", settings);
            // The recording starts 90001.5 seconds before the frame, which is 25 hours and 1.5
            // seconds and shows that the hours don't wrap at 24. The start must be set before the
            // frame is processed.
            filter.setRecordingStart(Timestamp(ticks - 90'001 * second - second / 2));
            filter.process(frame);
            // Only the location and the text are passed on, so the pictures match only if both
            // filters have the same defaults for font, size and color.
            Settings caption = location;
            caption.push_back({"Text", Text(expected)});
            EXPECT_EQ(pixelsOf(frame), pixelsOf(convertedBy("captionoverlay", caption, grayFrame())));
        }
}

TEST(TimeOverlay, LeavesFramesUnchangedIfNoTextIsVisible) {
    FrameHandle frame = grayFrame();
    // This time is after the last year that can be written.
    frame->setTimestamp(Timestamp(std::int64_t(3e18)));
    EXPECT_EQ(pixelsOf(convertedBy("tsoverlay", {}, frame)), pixelsOf(grayFrame()));
    // The lowest int has no positive counterpart, so merely negating this offset would overflow.
    const int farAway = std::numeric_limits<int>::min();
    for (const char* vertical : {"Top", "Bottom"})
        EXPECT_EQ(pixelsOf(convertedBy(
                      "captionoverlay",
                      {{"Text", Text("A")}, {"Vertical", Text(vertical)}, {"Vertical Offset", farAway}},
                      grayFrame())),
                  pixelsOf(grayFrame()));
}

TEST(CaptionOverlay, PassesFramesThroughIfTheTextIsEmpty) {
    const FrameHandle frame = grayFrame();
    // The very same frame must come back, without a band, although a single space does add one.
    EXPECT_EQ(convertedBy("captionoverlay", {{"Vertical", Text("Above")}}, frame), frame);
}

TEST(TimeOverlay, ReadsItsDefaultsFromAUserEditableFile) {
    const ProfileFile file("tsoverlay.ini");
    // A file left by an earlier run would supply its own defaults.
    QFile::remove(file.path().c_str());
    // The unused pointer only tells the template which kind of setting to read. Each call creates
    // a new filter, so it sees what was last written to the file.
    const auto defaultOf = []<typename Kind>(const char* name, Kind*) {
        const Setting::MetaDataMap settings = filterStep("tsoverlay").settingsInfo();
        return boost::get<Kind>(*settings.find(name)->second).defaultValue;
    };
    constexpr Setting::IntegerType::MetaData* number = nullptr;
    constexpr Setting::SelectionType::MetaData* choice = nullptr;
    // The map must stay alive as long as edit, which refers to an entry of it.
    const Setting::MetaDataMap settings = filterStep("tsoverlay").settingsInfo();
    const auto& edit =
        boost::get<Setting::CommandType::MetaData>(*settings.find("Edit Default Values")->second);

    // The test has no screen, so no program can open the file, but the file is created.
    EXPECT_EQ(raisedText([&] { (*edit.command)(Setting::Value()); }),
              text("No program opens the file \"", file.path(), "\"."));
    EXPECT_EQ(file.readText("TimeFormat", "Precision", ""), "3");
    EXPECT_EQ(file.readText("Font", "PointSize", ""), "14");

    // A size beyond the limit is reduced to 100, an unknown choice or a text instead of a number
    // gives the built-in default, and a valid entry is used.
    file.writeText("Font", "PointSize", "500");
    file.writeText("Location", "Vertical", "Sideways");
    file.writeText("Location", "Horizontal", "Right");
    file.writeText("TimeFormat", "Precision", "many");
    EXPECT_EQ(defaultOf("Size", number), 100);
    EXPECT_EQ(defaultOf("Vertical", choice), "Top");
    EXPECT_EQ(defaultOf("Horizontal", choice), "Right");
    EXPECT_EQ(defaultOf("Precision", number), 3);
    // Otherwise the edited values would become the defaults of later tests, which compare
    // tsoverlay with plain captions.
    QFile::remove(file.path().c_str());
}

} // namespace
