/*
 * Checks the nuccvt filter, which corrects each pixel with a gain and an offset and replaces
 * defective pixels, using calibration files. The fixture writes these files under fixed names into
 * a temporary folder, and its filter method passes on the ones that exist, so a test chooses the
 * corrections by the files it writes first. corrected then returns the resulting bytes, and
 * failure the text of the error. The tests cover the arithmetic, the reloading of changed files,
 * the mapping from sensor to visible pixels, and files that must be rejected.
 */
#include "common/video_processor/nuc_conversion.h"
#include "tests/common/video_processor/test_frames.h"
#include "tests/raised_text.h"
#include "tests/software/conversion_filters/filter_step.h"

#include <boost/make_shared.hpp>

#include <QFile>
#include <QTemporaryDir>

#include <chrono>
#include <cmath>
#include <filesystem>

using namespace Common;

namespace {

using Text = Bastra::String;
using Words = std::vector<std::uint16_t>;
using Defects = std::list<Nuc::SensorDefectInfo::Position>;

// The height follows from the number of samples, which must be a multiple of the width.
FrameHandle frameOf(unsigned depth, unsigned width, const Words& samples,
                    VideoFormat format = VideoFormat::Monochrome) {
    const auto height = static_cast<unsigned>(samples.size()) / width;
    return depth == 8 ? testFrame(format, 8, width, width, height, {samples.begin(), samples.end()})
                      : testFrame(format, depth, width, 2 * width, height, words(samples));
}

// Each value is its own index, so a result shows which pixel it came from.
Words rising(unsigned count) {
    Words words(count);
    for (unsigned i = 0; i < count; ++i)
        words[i] = static_cast<std::uint16_t>(i);
    return words;
}

// GoogleTest creates a new fixture for each test, so no test finds the calibration files of
// another.
class NucCvt : public testing::Test {
protected:
    // The frame is declared as 10 bits deep, but its words carry full calibration values such as a
    // gain of 16382.
    void writeImage(const char* name, unsigned width, const Words& words, double darkLevel = 0) {
        Nuc::writeCalibrationFile(path(name), frameOf(10, width, words), darkLevel);
    }
    void writeGains(unsigned width, const Words& words) { writeImage("sensor.gdf", width, words); }
    void writeOffsets(unsigned width, const Words& words, double darkLevel = 0) {
        writeImage("sensor.shf", width, words, darkLevel);
    }
    void writeDefects(int width, int height, const Defects& defects) {
        const auto info = boost::make_shared<Nuc::SensorDefectInfo>();
        info->width = width;
        info->height = height;
        info->defects = defects;
        Nuc::writeSensorDefectFile(path("sensor.sdf"), info);
    }
    void write(const char* name, const QByteArray& content) {
        QFile file(QString::fromStdString(path(name)));
        // A failed assertion leaves only this helper, and the calling test goes on.
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    std::string path(const char* name) const { return folder.filePath(name).toStdString(); }

    /// Returns a filter that uses those of the calibration files that exist.
    Bastra::DataConversionWrapper filter() const {
        std::vector<Setting::Values::value_type> settings;
        for (const auto& [setting, name] :
             {std::pair{"Gain", "sensor.gdf"}, {"Offset", "sensor.shf"}, {"Sensor Defect", "sensor.sdf"}})
            if (QFile::exists(QString::fromStdString(path(name))))
                settings.push_back({setting, Bastra::String(path(name))});
        return filterStep("nuccvt", settings);
    }
    // process needs a handle that it may modify. Taking the handle by value lets callers pass a
    // constant one.
    Pixels corrected(FrameHandle frame) const {
        filter().process(frame);
        return pixelsOf(frame);
    }
    // The text is empty if the filter raises no error, which the tests use to check for success.
    std::string failure(const FrameHandle& frame) const {
        return raisedText([&] { corrected(frame); });
    }

    // QTemporaryDir deletes the folder with its files when the fixture is destroyed.
    const QTemporaryDir folder;
};

TEST_F(NucCvt, AppliesTheGainAndOffsetOfEachPixel) {
    // A gain of 8191 means 1. Offsets and dark levels count in units of 2^(depth - 17), which is
    // 1/128 of a level at 10 bits, so an offset of -256 lowers 500 to 498. The last two cases show
    // that black and full white are exempt from the dark level.
    const struct {
        unsigned depth;
        std::uint16_t sample, gain;
        int offset;
        double darkLevel;
        std::uint16_t result;
    } cases[] = {
        {10, 500, 16382, 0, 0, 1000},     {10, 500, 24573, 0, 0, 1023}, {10, 500, 8191, -256, 0, 498},
        {10, 500, 8191, 0, 1280, 494},    {10, 5, 8191, -1280, 0, 0},   {10, 400, 9000, -128, 256, 437},
        {14, 9000, 7800, 640, 400, 8629}, {8, 255, 8191, 0, 1280, 255}, {10, 0, 8191, 0, 1280, 0},
    };
    for (const auto& [depth, sample, gain, offset, darkLevel, result] : cases) {
        writeGains(1, {gain});
        // The cast stores a negative offset as its 16-bit two's complement, so -256 is written as
        // 65280.
        writeOffsets(1, {static_cast<std::uint16_t>(offset)}, darkLevel);
        EXPECT_EQ(corrected(frameOf(depth, 1, {sample})), pixelsOf(frameOf(depth, 1, {result}))) << sample;
    }
}

double formula(unsigned depth, double sample, double gain, double offset, double darkLevel) {
    const double full = std::ldexp(1, int(depth)), unit = std::ldexp(1, int(depth) - 17), g = gain / 8191;
    double value = sample * g + offset * unit;
    // Only values strictly between black and white get the dark level subtracted and the rest
    // stretched. At 10 bits with unity gain, a dark level of 1280 is 10 levels: (500 - 10) * (10 +
    // 1024) / 1024 = 494.8, which becomes 494.
    if (value > 0 && value < full - 1)
        value = (value - darkLevel * unit * g) * (darkLevel * unit + full) / full;
    return std::floor(std::clamp(value, 0.0, full - 1));
}

TEST_F(NucCvt, MatchesTheReferenceFormulaForEveryBitDepth) {
    onEveryTarget([&] {
        for (const unsigned depth : {8u, 10u, 12u, 14u, 16u})
            for (const bool hasGain : {false, true}) {
                // A width of 67 leaves a remainder for any block of 2, 4, 8 or more pixels, so the
                // ends of rows are covered too.
                constexpr unsigned width = 67, count = 40 * width;
                const auto random = [](unsigned mask) {
                    Words words(count);
                    const Pixels bytes = noise(2 * count);
                    std::memcpy(words.data(), bytes.data(), bytes.size());
                    for (std::uint16_t& word : words)
                        word &= mask;
                    return words;
                };
                // The filter is expected to use only the whole part of the dark level, so the
                // formula below gets 3000.
                const double darkLevel = hasGain ? 3000.7 : 0;
                const Words samples = random((1U << depth) - 1), offsets = random(0xFFFF);
                // Gains of 15 bits reach about 4 times unity, so many samples run into the upper
                // limit.
                const Words gains = hasGain ? random(0x7FFF) : Words(count, Nuc::unityGain);
                writeGains(width, gains);
                writeOffsets(width, offsets, darkLevel);
                const Pixels result = corrected(frameOf(depth, width, samples));
                for (unsigned i = 0; i < count; ++i) {
                    // Depths above 8 bits store two bytes per pixel, which are copied into the
                    // word together.
                    std::uint16_t sample = result[i];
                    if (depth > 8)
                        std::memcpy(&sample, &result[2 * i], 2);
                    // The result may be off by 1 with random gains and a dark level, but must be
                    // exact if there are only offsets.
                    ASSERT_NEAR(sample,
                                formula(depth, samples[i], gains[i], static_cast<std::int16_t>(offsets[i]),
                                        std::trunc(darkLevel)),
                                hasGain ? 1 : 0)
                        << depth << " bits, " << samples[i] << ", " << gains[i] << ", " << offsets[i];
                }
            }
    });
}

TEST_F(NucCvt, ReloadsFilesOnlyIfTheyHaveChanged) {
    const auto longAgo = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
    // corrected creates a new filter for each call, yet the second call must still give 100 for
    // the doubled gain. Loaded gains therefore outlive their filter, and the modification time
    // decides whether the file is read again. One millisecond of difference is enough.
    const auto resultOf = [&](std::uint16_t gain, std::filesystem::file_time_type time) {
        writeGains(1, {gain});
        std::filesystem::last_write_time(path("sensor.gdf"), time);
        return corrected(frameOf(8, 1, {100}))[0];
    };
    EXPECT_EQ(resultOf(8191, longAgo), 100);
    EXPECT_EQ(resultOf(2 * 8191, longAgo), 100);
    EXPECT_EQ(resultOf(2 * 8191, longAgo + std::chrono::milliseconds(1)), 200);
}

TEST_F(NucCvt, UsesTheCalibrationOfTheVisibleSensorRegion) {
    // Each pixel's offset is its number, in levels of 10 bits.
    Words offsets = rising(64);
    // One level of 10 bits is 128 offset units. The largest offset, 63 * 128 = 8064, still fits
    // into the signed 16 bits.
    for (std::uint16_t& offset : offsets)
        offset *= 128;
    writeOffsets(8, offsets);
    const auto shown = [&](unsigned width, unsigned height, std::uint64_t reduction, unsigned originalWidth,
                           unsigned originalHeight) {
        // The picture is black, so the output consists of the offsets alone and names the sensor
        // pixel used for each position.
        const FrameHandle frame = frameOf(10, width, Words(width * height));
        setOriginalWidth(*frame->getDataType(), originalWidth);
        setOriginalHeight(*frame->getDataType(), originalHeight);
        frame->getDataType()->getMutableAttribute(DataType::Attribute::ReductionBitMask) = reduction;
        return corrected(frame);
    };
    constexpr std::uint64_t whole = ~std::uint64_t(0), everySecond = 0x5555555555555555,
                            pairs = 0x3333333333333333;
    EXPECT_EQ(shown(8, 8, whole, 8, 8), words(rising(64)));
    // A smaller picture is taken from the middle of the sensor: column (8 - 3) / 2 = 2 and row (8
    // - 2) / 2 = 3 give pixel 3 * 8 + 2 = 26 first.
    EXPECT_EQ(shown(3, 2, whole, 3, 2), words({26, 27, 28, 34, 35, 36}));
    EXPECT_EQ(shown(4, 4, everySecond, 8, 8),
              words({0, 2, 4, 6, 16, 18, 20, 22, 32, 34, 36, 38, 48, 50, 52, 54}));
    // Each set bit of the mask keeps a column and a row. 0x3 keeps two of four, so 0, 1, 4 and 5
    // remain.
    EXPECT_EQ(shown(4, 4, pairs, 8, 8), words({0, 1, 4, 5, 8, 9, 12, 13, 32, 33, 36, 37, 40, 41, 44, 45}));
    // Both steps combine: the 5 x 5 region starts at column 1 and row 1, and every second pixel
    // from there gives 9, 11, 25 and 27.
    EXPECT_EQ(shown(2, 2, everySecond, 5, 5), words({9, 11, 25, 27}));

    EXPECT_EQ(raisedText([&] { shown(8, 8, 0x1111111111111111, 8, 8); }), "Unsupported decimation.");
    // 9 x 4 has fewer pixels than the 8 x 8 calibration but is too wide, while 9 x 9 has too many
    // pixels and gets a different message.
    EXPECT_EQ(raisedText([&] { shown(9, 4, whole, 9, 4); }),
              "Could not ROI the gain frame. The requested ROI is too large.");
    EXPECT_EQ(raisedText([&] { shown(9, 9, whole, 9, 9); }), "Invalid shading frame");
}

TEST_F(NucCvt, ReplacesDefectivePixelsWithTheAverageOfTheirNeighbors) {
    const auto replaced = [&](const Defects& defects, VideoFormat format) {
        writeDefects(5, 5, defects);
        const Pixels before = pixelsOf(frameOf(8, 5, rising(25))),
                     after = corrected(frameOf(8, 5, rising(25), format));
        std::vector<int> values;
        for (const auto& [x, y] : defects)
            values.push_back(after[5 * y + x]);
        // The first changed pixel must be the first defect, so the list has to start with the
        // defect nearest the top left, and its new value must differ from its old one.
        EXPECT_EQ(std::ranges::mismatch(before, after).in1 - before.begin(),
                  5 * defects.front().y + defects.front().x);
        return values;
    };
    using Values = std::vector<int>;
    // The corner pixel has only the neighbors 1, 5 and 6. If two neighbors are defective, the second one is
    // calculated with the corrected value of the first.
    EXPECT_EQ(replaced({{0, 0}}, VideoFormat::Monochrome), (Values{4}));
    EXPECT_EQ(replaced({{4, 2}}, VideoFormat::Monochrome), (Values{13}));
    // The first defect still counts the raw value of its defective neighbor, (1 + 5 + 6) / 3 = 4.
    // The second one then uses this 4 and not the original 0.
    EXPECT_EQ(replaced({{0, 0}, {1, 0}}, VideoFormat::Monochrome), (Values{4, (4 + 2 + 5 + 6 + 7) / 5}));
    // In a Bayer picture, the neighbors of the same color are two pixels away, here 2, 10 and 12.
    EXPECT_EQ(replaced({{0, 0}}, VideoFormat::BayerRggb), (Values{(2 + 10 + 12) / 3}));
}

TEST_F(NucCvt, MapsDefectivePixelsToTheVisibleSensorRegion) {
    // The mask keeps columns and rows 0, 1, 4, 5, 8 and 9. Sensor pixel (5, 9) is therefore
    // visible at (3, 5), while the other two defects fall into gaps and must be ignored.
    writeDefects(12, 12, {{5, 9}, {6, 8}, {11, 11}});
    const FrameHandle frame = frameOf(8, 6, Words(36, 100));
    frame->getBuffer()->getData()[6 * 4 + 2] = 0;
    frame->getBuffer()->getData()[6 * 5 + 3] = 200;
    setOriginalWidth(*frame->getDataType(), 12);
    setOriginalHeight(*frame->getDataType(), 12);
    frame->getDataType()->getMutableAttribute(DataType::Attribute::ReductionBitMask) =
        std::uint64_t(0x3333333333333333);
    // On the bottom row the pixel has five neighbors, four of 100 and the one set to 0, which
    // gives 80. Its own 200 must not count.
    EXPECT_EQ(corrected(frame)[6 * 5 + 3], (4 * 100 + 0) / 5);
}

TEST_F(NucCvt, RejectsMissingInvalidAndMismatchedFiles) {
    const FrameHandle frame = frameOf(10, 4, rising(16));
    // Without any calibration file the frame passes unchanged.
    EXPECT_EQ(corrected(frame), pixelsOf(frame));

    const std::string missing = path("none.gdf");
    auto step = filterStep("nuccvt", {{"Gain", Bastra::String(missing)}});
    // The same filter runs twice, because the error must be raised again for the next frame and
    // not only for the first.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(raisedText([&] {
                      FrameHandle copy = frame;
                      step.process(copy);
                  }),
                  "The file \"" + missing + "\" does not exist.");

    writeGains(4, rising(16));
    QFile file(QString::fromStdString(path("sensor.gdf")));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QByteArray gains = file.readAll();
    QByteArray deep = gains;
    deep[0] = 12;
    // The contents lack the last byte, stop after 24 or 5 bytes, or have a different first byte.
    for (const QByteArray& content : {gains.left(gains.size() - 1), gains.left(24), gains.left(5), deep}) {
        write("sensor.gdf", content);
        EXPECT_EQ(failure(frame), "Invalid gain frame");
    }
    write("sensor.gdf", "");
    EXPECT_EQ(failure(frame), "The file \"" + path("sensor.gdf") + "\" is empty.");
    // Earlier failures must not stick: once the valid content is back, the same path works again.
    write("sensor.gdf", gains);
    EXPECT_EQ(failure(frame), "");
    EXPECT_EQ(failure(frameOf(10, 4, rising(20))), "Invalid gain frame");
    // Without this, the gains would still be loaded in the checks of the defect file below.
    QFile::remove(file.fileName());

    // The text holds a keyword, the width, the height, the number of defects and their positions.
    // Each sample breaks one rule: the keyword, x below the width, y below the height, the number
    // of positions, and numeric values.
    for (const char* content :
         {"sd 4 4 0", "sdf 4 4 1 4 0", "sdf 4 4 1 0 4", "sdf 4 4 2 0 0", "sdf 4 4 1 x 0"}) {
        write("sensor.sdf", content);
        EXPECT_EQ(failure(frame), "Invalid sensor defect file.") << content;
    }
    // The file that a recording refers to may be endless.
    QFile::remove(path("sensor.sdf").c_str());
    ASSERT_TRUE(QFile::link("/dev/zero", path("sensor.sdf").c_str()));
    EXPECT_EQ(failure(frame).find("Can't read"), 0u) << failure(frame);
    // The link must go first, as opening it for writing would reach /dev/zero instead of creating
    // a file.
    QFile::remove(path("sensor.sdf").c_str());
    writeDefects(9, 9, {{8, 0}});
    // This changes the frame that all checks share, so it has to come last. The expected message
    // measures column 8 against the 4 columns of the frame.
    setOriginalWidth(*frame->getDataType(), 0);
    EXPECT_EQ(failure(frame), "Invalid \"x\" value. Must be less than 4");
}

} // namespace
