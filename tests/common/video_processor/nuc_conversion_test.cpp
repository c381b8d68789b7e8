/*
 * Checks the correction of sensor images: calibrate turns sets of dark and light frames into an
 * offset and a gain file, and findSensorDefects lists bad pixels, which writeSensorDefectFile
 * stores as text. The tests build tiny frames, write real files to a folder of their own and read
 * them back as a header followed by 16-bit words. In these files, an offset of 128 is one step on
 * a 10-bit scale, and a gain of 8191 leaves a pixel unchanged.
 */
#include "common/video_processor/nuc_conversion.h"

#include "common/data/video_data_type.h"
#include "tests/raised_text.h"

#include <boost/make_shared.hpp>
#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <vector>

using namespace Common;
using testing::ElementsAre;
using Positions = std::list<Nuc::SensorDefectInfo::Position>;

namespace {

/// Returns a frame with these samples. Each row has `padding` additional bytes.
FrameHandle frame(unsigned bitDepth, unsigned width, const std::vector<unsigned>& samples,
                  VideoFormat format = VideoFormat::Monochrome, unsigned padding = 0) {
    // Depths are rounded up to whole bytes, so 9 to 16 bits take two.
    const unsigned height = samples.size() / width, sampleBytes = (bitDepth + 7) / 8;
    const unsigned stride = width * sampleBytes + padding;
    const BufferHandle buffer = Buffer::create(stride * height);
    // The padding keeps this value. If it were read as samples, it would change the results.
    std::memset(buffer->getData(), 0xEE, stride * height);
    // Copies the low bytes of each number, which come first on a little-endian machine.
    for (unsigned i = 0; i < samples.size(); ++i)
        std::memcpy(buffer->getData(i / width * stride + i % width * sampleBytes), &samples[i], sampleBytes);
    return Frame::create(VideoDataType::create(bitDepth, width, stride, height, format), buffer, Timestamp(),
                         0);
}

// Adds the same frame again and again, so the mean of the set equals that frame and the expected
// values can be calculated by hand. A smaller count gives an incomplete set.
Nuc::CalibrationFrames set(const FrameHandle& frame, unsigned count = Nuc::frameCount) {
    Nuc::CalibrationFrames set;
    for (unsigned i = 0; i < count; ++i)
        set.add(frame);
    return set;
}

std::string contents(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Reads a file into its header and the words after it. If the file is missing or shorter than a
// header, the header stays zero and there are no words, so the comparisons fail instead of reading
// invalid memory.
template <typename Word>
struct CalibrationFile {
    Nuc::CalibrationHeader header{};
    std::vector<Word> words;

    explicit CalibrationFile(const std::filesystem::path& path) {
        const std::string bytes = contents(path);
        if (bytes.size() < sizeof header)
            return;
        std::memcpy(&header, bytes.data(), sizeof header);
        words.resize((bytes.size() - sizeof header) / sizeof(Word));
        std::memcpy(words.data(), bytes.data() + sizeof header, words.size() * sizeof(Word));
    }
};

// Gives each test a folder with the name of the test and removes it before and after. The folder
// is not created here, so calibrate and writeSensorDefectFile have to create it when they write.
class NucCalibrationTest : public testing::Test {
protected:
    NucCalibrationTest() { std::filesystem::remove_all(folder); }
    ~NucCalibrationTest() override { std::filesystem::remove_all(folder); }

    // The two flags request the gain file and the offset file, in this order.
    void calibrate(const FrameHandle& dark, const FrameHandle& light) {
        Nuc::calibrate(set(dark), set(light), true, true, gainPath, offsetPath);
    }
    CalibrationFile<std::uint16_t> gains() const { return CalibrationFile<std::uint16_t>(gainPath); }
    CalibrationFile<std::int16_t> offsets() const { return CalibrationFile<std::int16_t>(offsetPath); }

    // Must be declared before the paths, because members are initialized in this order.
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) /
                                         testing::UnitTest::GetInstance()->current_test_info()->name();
    const std::string gainPath = folder / "sensor.gdf";
    const std::string offsetPath = folder / "sensor.shf";
    const std::string defectPath = folder / "sensor.sdf";
};

} // namespace

TEST_F(NucCalibrationTest, SupportsMonochromeAndBayerWithEvenBitDepths) {
    const auto supported = [](unsigned bitDepth, VideoFormat format) {
        return Nuc::isSupportedDataType(VideoDataType::create(bitDepth, 4, 8, 4, format));
    };
    for (const unsigned bitDepth : {8, 10, 12, 14, 16})
        EXPECT_TRUE(supported(bitDepth, VideoFormat::Monochrome)) << bitDepth;
    for (const unsigned bitDepth : {0, 6, 9, 15, 18})
        EXPECT_FALSE(supported(bitDepth, VideoFormat::Monochrome)) << bitDepth;
    EXPECT_TRUE(supported(8, VideoFormat::BayerBggr));
    EXPECT_FALSE(supported(8, VideoFormat::Rgb24));
    EXPECT_FALSE(Nuc::isSupportedDataType({}));
}

TEST_F(NucCalibrationTest, StoresOffsetsOnA10BitScale) {
    // The offset is the mean minus the pixel: 11 - 10 = 1 and 11 - 12 = -1. One step of 8 bits is
    // four steps of 10 bits, so the word is 4 * 128 = 512. One step of 12 bits is a quarter, which
    // gives 32. The dark level is the mean on the same scale, 11 * 128 = 1408 for 10 bits.
    const struct {
        unsigned bitDepth;
        int word;
        double level;
    } cases[] = {{8, 512, 5632}, {10, 128, 1408}, {12, 32, 352}, {14, 8, 88}, {16, 2, 22}};
    for (const auto& [bitDepth, word, level] : cases) {
        SCOPED_TRACE(bitDepth);
        const FrameHandle dark = frame(bitDepth, 1, {10, 12}, VideoFormat::Monochrome, 3);
        // This ignores the light frames and doesn't write a gain file.
        Nuc::calibrate(set(dark), {}, false, true, gainPath, offsetPath);
        EXPECT_FALSE(std::filesystem::exists(gainPath));
        EXPECT_THAT(offsets().words, ElementsAre(word, -word));
        // The header describes the stored words, not the frames. The depth is 10 for every source,
        // and the stride is 2 bytes without the padding of the source.
        const Nuc::CalibrationHeader header = offsets().header;
        EXPECT_THAT((std::vector{header.bitDepth, header.width, header.stride, header.height}),
                    ElementsAre(10, 1, 2, 2));
        EXPECT_DOUBLE_EQ(header.darkLevel, level);
    }
}

TEST_F(NucCalibrationTest, CalculatesGainsRelativeToTheBrightestNonOutlier) {
    // The mean is 82.5, so 130 is an outlier. The pixel with a tenth of the light would need a gain above 8.
    calibrate(frame(8, 12, std::vector<unsigned>(12, 0)),
              frame(8, 12, {100, 100, 100, 100, 100, 100, 100, 100, 130, 10, 0, 50}));
    // The reference is 100, so 130 gets 8191 * 100 / 130 = 6300 and 50 gets twice 8191. The gain
    // for 10 stops at 8 * 8191 = 65528, which still fits into 16 bits. The pixel without light
    // can't be corrected and keeps 8191.
    EXPECT_THAT(gains().words,
                ElementsAre(8191, 8191, 8191, 8191, 8191, 8191, 8191, 8191, 6300, 65528, 8191, 16382));
    EXPECT_THAT(offsets().words, testing::Each(0));
}

TEST_F(NucCalibrationTest, CalculatesGainsForEachBayerColorSeparately) {
    const struct {
        VideoFormat format;
        std::string cell;
    } cases[] = {{VideoFormat::BayerGrbg, "GRBG"},
                 {VideoFormat::BayerGbrg, "GBRG"},
                 {VideoFormat::BayerRggb, "RGGB"},
                 {VideoFormat::BayerBggr, "BGGR"}};
    for (const auto& [format, cell] : cases) {
        SCOPED_TRACE(cell);
        // Three cells side by side. The last one gets half as much light.
        std::vector<unsigned> light, expected;
        for (unsigned i = 0; i < 12; ++i) {
            // Finds the color from the row and the parity of the column. For i = 7, the index is 1
            // * 2 + 1 = 3, the lower right pixel of the cell.
            const char color = cell[i / 6 * 2 + i % 2];
            // The colors have very different levels on purpose. With a common reference, red at 40
            // would get five times the gain of green at 200. With one per color, both get 8191.
            const unsigned level = color == 'R' ? 40 : color == 'G' ? 200 : 100;
            const bool half = i % 6 >= 4;
            light.push_back(half ? level / 2 : level);
            expected.push_back(half ? 16382 : 8191);
        }
        calibrate(frame(8, 6, std::vector<unsigned>(12, 0), format), frame(8, 6, light, format, 5));
        EXPECT_THAT(gains().words, testing::ElementsAreArray(expected));
    }
}

TEST_F(NucCalibrationTest, ClampsExtremeOffsetsTo16Bits) {
    // With light, the hot pixel is less bright than the offset that is subtracted from it.
    calibrate(frame(8, 8, {0, 0, 0, 0, 0, 0, 0, 255}), frame(8, 8, {100, 100, 100, 100, 100, 100, 100, 0}));
    // The mean is 255 / 8 = 31.875, which gives 31.875 * 4 * 128 = 16320. The hot pixel would need
    // -114240 and stops at the lower limit. Its light minus its dark value is negative, so its
    // gain stays at 8191.
    EXPECT_THAT(offsets().words, ElementsAre(16320, 16320, 16320, 16320, 16320, 16320, 16320, -32768));
    EXPECT_THAT(gains().words, testing::Each(8191));

    calibrate(frame(8, 4, {255, 255, 255, 0}), frame(8, 4, {255, 255, 255, 255}));
    // Here the mean is 191.25. The bright pixels need -63.75 * 512 = -32640, which just fits,
    // while the dark one would need 97920.
    EXPECT_THAT(offsets().words, ElementsAre(-32640, -32640, -32640, 32767));
}

TEST_F(NucCalibrationTest, RejectsIncompleteOrMismatchedFrames) {
    const FrameHandle good = frame(8, 2, {1, 2, 3, 4}), wide = frame(8, 4, {1, 2, 3, 4}),
                      deep = frame(10, 2, {1, 2, 3, 4}), odd = frame(9, 2, {1, 2, 3, 4}),
                      bayer = frame(8, 2, {1, 2, 3, 4}, VideoFormat::BayerGrbg);
    // A set with 127 frames is incomplete and counts as empty. The other cases differ from the
    // good frame in a single property each.
    const struct {
        Nuc::CalibrationFrames dark, light;
        const char* text;
    } cases[] = {
        {set(good, 127), set(good), "Empty dark frame."},
        {set(good), set(good, 127), "Empty light frame."},
        {set(good), set(wide), "Dark and light frames have different widths."},
        {set(good), set(deep), "Dark and light frames have different bit depths."},
        {set(good), set(bayer), "Dark and light frames have different video formats."},
    };
    for (const auto& [dark, light, text] : cases)
        EXPECT_EQ(raisedText([&] { Nuc::calibrate(dark, light, true, true, gainPath, offsetPath); }), text);
    // A set checks its frames as they are added, so a frame of another width or an unsupported
    // depth never gets into it.
    Nuc::CalibrationFrames frames = set(good);
    EXPECT_EQ(raisedText([&] { frames.add(wide); }), "The calibration's frames have different widths.");
    EXPECT_EQ(raisedText([&] { frames.add(odd); }), "Video format \"Monochrome 9-bit 2x2\" not supported.");
    // All checks must come before the first write, so not even the folder may exist now.
    EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(NucCalibrationTest, FindsBrightPixelsInDarkFramesAndDarkOnesInLightFrames) {
    // The dark frame gets a byte of padding and the light frame none, so the strides of the two
    // differ.
    const auto find = [](unsigned bitDepth, std::vector<unsigned> dark, std::vector<unsigned> light,
                         int limit) {
        return Nuc::findSensorDefects(frame(bitDepth, 2, dark, VideoFormat::Monochrome, 1),
                                      frame(bitDepth, 2, light), limit)
            ->defects;
    };
    // Half of the maximum, rounded down, is the limit: 127 for 8 bits and 255 for 9. Dark pixels
    // at or above it and light pixels at or below it are defects. The dark frame's defects come
    // first, and a pixel that fails in both frames is listed twice.
    EXPECT_EQ(find(8, {126, 127, 0, 255}, {128, 127, 255, 0}, 501),
              (Positions{{1, 0}, {1, 1}, {1, 0}, {1, 1}}));
    EXPECT_EQ(find(9, {254, 255, 0, 511}, {256, 255, 511, 511}, 501), (Positions{{1, 0}, {1, 1}, {1, 0}}));
    EXPECT_EQ(find(16, {32766, 32767, 0, 0}, {65535, 65535, 0, 32768}, 501), (Positions{{1, 0}, {0, 1}}));

    const std::vector<unsigned> dark(600, 200), light(600, 200);
    // All 600 dark pixels are too bright and no light pixel is too dark. The search stops at the
    // given limit, and 0 means that there is no limit.
    EXPECT_EQ(find(8, dark, light, 501).size(), 501u);
    EXPECT_EQ(find(8, dark, light, 0).size(), 600u);

    EXPECT_EQ(raisedText([&] {
                  find(17, {1, 2}, {1, 2}, 1);
              }),
              "Video format \"Monochrome 17-bit 2x1\" not supported.");
    EXPECT_EQ(raisedText([&] {
                  find(8, {1, 2}, {1, 2, 3, 4}, 1);
              }),
              "Dark and light frames have different heights.");
}

TEST_F(NucCalibrationTest, WritesDefectsAsText) {
    const auto info = boost::make_shared<Nuc::SensorDefectInfo>();
    info->width = 640;
    info->height = 480;
    info->defects = {{10, 20}, {30, 40}};
    Nuc::writeSensorDefectFile(defectPath, info);
    // The numbers are the width, the height, the count and then x and y of each defect. A space
    // follows every number, including the last one.
    EXPECT_EQ(contents(defectPath), "sdf 640 480 2 10 20 30 40 ");
}

TEST_F(NucCalibrationTest, ReportsFilesThatCannotBeWritten) {
    // A directory with the name of the file makes it impossible to open the file for writing.
    std::filesystem::create_directories(gainPath);
    const auto info = boost::make_shared<Nuc::SensorDefectInfo>();
    EXPECT_THAT(raisedText([&] { Nuc::writeSensorDefectFile(gainPath, info); }),
                testing::HasSubstr(gainPath));
    EXPECT_THAT(raisedText([&] { calibrate(frame(8, 1, {1}), frame(8, 1, {1})); }),
                testing::HasSubstr(gainPath));
}
