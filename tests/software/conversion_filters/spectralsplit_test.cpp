/*
 * Checks how the "spectralsplit" filter takes a mosaic of 4x4 blocks apart into red, green, blue
 * and mono channels. Numbered mosaics reveal which sample of a block ends up where, for single
 * planes as well as for the combined layouts. Further tests cover gains on 12-bit data, weights
 * read from a calibration file that is rewritten for each case, and frames that are mislabelled or
 * too small.
 */
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <QTemporaryDir>

#include <fstream>

using namespace Common;

namespace {

using Text = Bastra::String;
using Settings = std::vector<Setting::Values::value_type>;

/// Returns a picture in which each sample is its column plus 16 times its row.
FrameHandle mosaic(unsigned width, unsigned height, unsigned padding = 0) {
    // The two hex digits of a value are its row and column, so 0x12 is row 1, column 2. Padding is
    // numbered as well and would be noticed in a result.
    Pixels pixels;
    for (unsigned y = 0; y < height; ++y)
        for (unsigned x = 0; x < width + padding; ++x)
            pixels.push_back(static_cast<std::uint8_t>(16 * y + x));
    return testFrame(VideoFormat::Monochrome, 8, width, width + padding, height, pixels);
}

Pixels split(const Settings& settings, const FrameHandle& frame) {
    return pixelsOf(convertedBy("spectralsplit", settings, frame));
}

Settings plane(const char* name) {
    return {{"Display Plane", Text(name)}};
}

TEST(SpectralSplit, ShowsTheSelectedPlane) {
    // By default red is "Pixel 3,2", counted from 1 with the column first, so its sample is 0x12.
    // The whole view shows red and green above blue and mono, each as a 2x2 picture, while
    // "Pre-Processed" keeps the four channels of a block together as 12 10 over 32 30. "Near-IR"
    // selects the mono plane, and the impossible "Pixel 5,0" falls back to the default.
    const struct {
        Settings settings;
        unsigned width, height;
        Pixels pixels;
    } cases[] = {
        {{},
         4,
         4,
         {0x12, 0x16, 0x10, 0x14, 0x52, 0x56, 0x50, 0x54, 0x32, 0x36, 0x30, 0x34, 0x72, 0x76, 0x70, 0x74}},
        {plane("Pre-Processed"),
         4,
         4,
         {0x12, 0x10, 0x16, 0x14, 0x32, 0x30, 0x36, 0x34, 0x52, 0x50, 0x56, 0x54, 0x72, 0x70, 0x76, 0x74}},
        {plane("Blue"), 2, 2, {0x32, 0x36, 0x72, 0x76}},
        {plane("Near-IR"), 2, 2, {0x30, 0x34, 0x70, 0x74}},
        {{{"Display Plane", Text("Red")}, {"Red", Text("Pixel 1,1")}}, 2, 2, {0x00, 0x04, 0x40, 0x44}},
        {{{"Display Plane", Text("Red")}, {"Red", Text("Pixel 5,0")}}, 2, 2, {0x12, 0x16, 0x52, 0x56}},
    };
    for (const auto& [settings, width, height, pixels] : cases)
        // An incomplete last block and padding must not affect the result.
        for (const FrameHandle& frame : {mosaic(8, 8), mosaic(10, 9), mosaic(9, 8, 3)}) {
            const FrameHandle result = convertedBy("spectralsplit", settings, frame);
            EXPECT_EQ(pixelsOf(result), pixels);
            EXPECT_EQ(getWidth(result->getDataType()), width);
            EXPECT_EQ(getHeight(result->getDataType()), height);
        }
}

TEST(SpectralSplit, ShowsColorsBesideOrAboveTheMonoChannel) {
    // Two whole blocks fit in each direction; the remaining two rows and columns are dropped.
    const FrameHandle frame = mosaic(10, 10);
    const FrameHandle beside = convertedBy("spectralsplit", plane("RGB + Mono (Horizontal)"), frame);
    EXPECT_EQ(getWidth(beside->getDataType()), 8);
    EXPECT_EQ(getHeight(beside->getDataType()), 4);
    EXPECT_EQ(getStride(beside->getDataType()), 24);
    EXPECT_EQ(getVideoFormat(beside->getDataType()), VideoFormat::Rgb24);
    // Goes through the stride, so it works for the wide and the tall layout alike.
    const auto pixel = [](const FrameHandle& image, unsigned x, unsigned y) {
        const std::uint8_t* data = image->getBuffer()->getData(y * getStride(image->getDataType()) + 3 * x);
        return Pixels(data, data + 3);
    };
    const FrameHandle above = convertedBy("spectralsplit", plane("RGB + Near-IR (Vertical)"), frame);
    const FrameHandle alone = convertedBy("spectralsplit", plane("RGB"), frame);
    for (unsigned y = 0; y < 4; ++y)
        for (unsigned x = 0; x < 4; ++x) {
            // Each block fills 2x2 equal pixels. The pixel at x = 2, y = 0 belongs to the second
            // block, so its base is 4 and its color is 16, 14, 36 in hex.
            const auto block = static_cast<std::uint8_t>(y / 2 * 0x40 + x / 2 * 4);
            const Pixels color{std::uint8_t(block + 0x12), std::uint8_t(block + 0x10),
                               std::uint8_t(block + 0x32)};
            // Mono is shown as gray, with the same value in all three components.
            const Pixels mono(3, static_cast<std::uint8_t>(block + 0x30));
            EXPECT_EQ(pixel(beside, x, y), color);
            EXPECT_EQ(pixel(beside, x + 4, y), mono);
            EXPECT_EQ(pixel(above, x, y), color);
            EXPECT_EQ(pixel(above, x, y + 4), mono);
            EXPECT_EQ(pixel(alone, x, y), color);
        }
}

TEST(SpectralSplit, AppliesGainsAndClampsToFullScale) {
    std::vector<std::uint16_t> samples(16, 100);
    // Index 6 is row 1, column 2 of the 4x4 block, the default red pixel.
    samples[6] = 4095;
    const FrameHandle frame = testFrame(VideoFormat::Monochrome, 12, 4, 8, 4, words(samples));
    const auto firstPixel = [&](const std::vector<std::pair<const char*, double>>& gains) {
        Settings settings = plane("RGB");
        for (const auto& [name, gain] : gains)
            settings.push_back({name, gain});
        const Pixels pixels = split(settings, frame);
        return Pixels(pixels.begin(), pixels.begin() + 6);
    };
    // 12-bit samples are scaled to 16 bits by a factor of 16: 4095 becomes 65520 and 100 becomes
    // 1600.
    EXPECT_EQ(firstPixel({}), words({65520, 1600, 1600}));
    // The balance and the common gain multiply: blue is 1600 * 1.5 * 2 = 4800. Red would be far
    // above 65535 and is clamped.
    EXPECT_EQ(firstPixel({{"Red Balance", 10}, {"Blue Balance", 1.5}, {"RGB Gain", 2}}),
              words({65535, 3200, 4800}));
}

TEST(SpectralSplit, WeightsSamplesByTheCalibrationFile) {
    const QTemporaryDir folder;
    const std::string path = folder.filePath("weights.csv").toStdString();
    const auto calibrated = [&](const char* lines) {
        // The temporary stream is closed at the end of this statement, so the file is complete
        // before the filter reads it.
        std::ofstream(path) << lines;
        return split({{"Pre Processing Method", Text("Calibration File")},
                      {"Calibration File", Text(path)},
                      {"Display Plane", Text("Pre-Processed")}},
                     mosaic(4, 4));
    };
    // The samples 0x00 to 0x03, 0x10 to 0x13, … of the block; each channel starts with its row's first.
    EXPECT_EQ(calibrated(""), (Pixels{0x00, 0x10, 0x20, 0x30}));
    EXPECT_EQ(calibrated("1,,1.00005, 2 ,0\n\n3,-1\r\n"), (Pixels{6, 0x0E, 0x20, 0x30}));
    EXPECT_EQ(calibrated("\n\n\n\n20,-0.5,0.5,0,7\n"), (Pixels{255, 0, 0x28, 0x30}));
    const std::string named = "The calibration file \"" + path + "\" ";
    EXPECT_EQ(raisedText([&] { calibrated("1,0\n0,red\n"); }),
              named + "has \"red\" in line 2 where a weight belongs.");

    const auto withoutFile = [&](const std::string& name) {
        return raisedText([&] {
            split({{"Pre Processing Method", Text("Calibration File")}, {"Calibration File", Text(name)}},
                  mosaic(4, 4));
        });
    };
    EXPECT_EQ(withoutFile(""), "");
    // A missing file, a device that never ends and a folder must all be reported as unreadable.
    for (const char* name : {"/nowhere/weights.csv", "/dev/zero", "/tmp"})
        EXPECT_NE(withoutFile(name).find("can't be read"), std::string::npos) << name;
}

TEST(SpectralSplit, IgnoresThePackTypeOf8BitFrames) {
    const FrameHandle frame = mosaic(4, 4);
    setPackType(*frame->getDataType(), PackType::BitwiseLsb);
    EXPECT_EQ(split({}, frame), (Pixels{0x12, 0x10, 0x32, 0x30}));
    // With 3 columns not even one block is complete.
    EXPECT_EQ(raisedText([] { split({}, mosaic(3, 8)); }),
              "Video format \"Monochrome 8-bit 3x8\" not supported.");
}

} // namespace
