/*
 * These tests drive the "mp4" export filter through its public calls and then examine the finished
 * file with external programs by way of ProbedVideo. A typical test sets options, opens an
 * instance, writes frames, closes it and only then probes, because the video is complete only
 * after closing. Errors are compared as text through `raisedText`, and warnings collect in
 * `reports`. The second half uses Mp4FailureTest to let files hit size limits, full drives,
 * missing permissions and interrupted recordings, and checks that what was written can still be
 * decoded.
 */
#include "common/system/raise.h"
#include "software/file_export_filters/mp4/space_for_index.h"
#include "tests/raised_text.h"
#include "tests/software/file_export_filters/export_filter_test.h"
#include "tests/software/file_export_filters/mp4/probed_video.h"
#include "tests/software/file_export_filters/unreliable_drive.h"
#include "tests/wait_for.h"

#include <QTemporaryFile>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <set>
#include <thread>

using namespace Common;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::Ge;
using testing::Le;
using testing::StartsWith;

namespace {

const QString h264 = "H.264 (using x264)", mpeg4 = "MPEG-4";

// Holds what the tests share: `filter` prepares an exporter and `exportVideo` runs a whole export
// with it. Tests that need timestamps, changing pictures or errors in the middle call `filter` and
// do the steps themselves.
class Mp4Test : public ExportFilterTest {
protected:
    using Settings = QMap<QString, QVariant>;

    // Opens a new exporter for each call, so no setting carries over from one video to the next.
    Lumetra::ExportFilterHandle filter(const Settings& settings) {
        const Lumetra::ExportFilterHandle filter = open("mp4");
        // QMap iterates in the order of its keys, so the settings are applied alphabetically, not
        // in the order in which a test lists them.
        for (auto setting = settings.begin(); setting != settings.end(); ++setting)
            filter->setSetting(setting.key(), setting.value());
        return filter;
    }

    /// Exports a frame `count` times.
    ProbedVideo exportVideo(const Settings& settings, const FrameHandle& frame, int count = 1,
                            Lumetra::ExportFilter::FrameSpan span = {}) {
        // The counter gives each video of a test its own file. ProbedVideo reads the file only
        // when it is asked for a property, so an earlier video must not be overwritten by a later
        // one.
        const QString name = path(QString("%1.mp4").arg(++m_videoCount));
        const Lumetra::ExportFilterHandle writer = filter(settings);
        // All lists have one entry for the single instance 0. The span matters only to tests that
        // leave the frame rate to the exporter; by default it is empty.
        writer->createInstances(name, {frame->getDataType()}, {{}}, {"Camera"}, {span});
        EXPECT_TRUE(writer->openInstance(name, false, frame->getDataType(), 0));
        for (int i = 0; i < count; ++i)
            EXPECT_TRUE(writer->writeFrame({}, frame, 0));
        EXPECT_TRUE(writer->closeInstance(0));
        return ProbedVideo(name);
    }

    // The stride has no padding: 64 pixels of 8 bits take 64 bytes per row. Tests of padded or
    // packed rows create their type themselves.
    static DataTypeHandle gray(unsigned width = 64, unsigned height = 48, unsigned depth = 8) {
        return VideoDataType::create(depth, width, width * bytesPerSample(depth), height,
                                     VideoFormat::Monochrome);
    }

    // Reduces a video to its distinct brightness values, so that one matcher covers every pixel of
    // every frame. The cast is needed where char is signed: level 200 would otherwise be entered
    // as -56.
    static std::set<int> levels(const QByteArray& pixels) {
        std::set<int> levels;
        for (const char pixel : pixels)
            levels.insert(std::uint8_t(pixel));
        return levels;
    }

private:
    // Number of the last exported video, which is also its file name: 1.mp4, 2.mp4 and so on.
    int m_videoCount = 0;
};

TEST_F(Mp4Test, StoresItsSettingsInTheExpectedFormat) {
    QByteArray block;
    open("mp4")->saveSettings(&block);
    // The size and the first 40 bytes of the default settings are fixed here. A field added,
    // removed or reordered in the stored block makes this fail, even if saving and loading still
    // agree with each other.
    EXPECT_EQ(block.size(), 150);
    EXPECT_EQ(block.left(40).toHex(' ').toUpper(),
              "00 00 00 0C 00 01 40 3E 00 00 00 00 00 00 00 01 86 A0 00 03 0D 40 00 00 00 00 0C 00 4D 00 50 "
              "00 45 00 47 00 2D 00 34 00");
}

TEST_F(Mp4Test, DescribesItsSettings) {
    // The value read back may differ from the one set: "ffv1" in lower case is shown as "No
    // Compression", while the default remains MPEG-4.
    const auto filter = this->filter({{"Compression Codec", "ffv1"}, {"Frame Rate", 12.5}});
    QVariant value, minimum, maximum, standard;
    QList<QString> choices;
    ASSERT_TRUE(filter->getSetting("Compression Codec", &value, &choices, &minimum, &maximum, &standard));
    EXPECT_EQ(value, "No Compression");
    EXPECT_EQ(standard, mpeg4);
    EXPECT_EQ(choices.size(), 9);
    EXPECT_FALSE(minimum.isValid());
    // Outputs that the caller doesn't need may be null.
    ASSERT_TRUE(filter->getSetting("Frame Rate", &value, nullptr, &minimum, &maximum, nullptr));
    EXPECT_EQ(value, 12.5);
    EXPECT_EQ(maximum, 1'000'000'000);
    // An unknown setting is reported by the return value, not by an error.
    EXPECT_FALSE(filter->getSetting("Compression Level", &value, nullptr, nullptr, nullptr, nullptr));
}

TEST_F(Mp4Test, WritesAKeyFrameEvery250Frames) {
    // No frame rate is set, so the default of 30 applies: 600 frames last 20 seconds. Key frames
    // are counted from 1, which puts them at 1, 1 + 250 and 1 + 500.
    const ProbedVideo groups = exportVideo({{"Compression Codec", h264}}, frame(gray(), 100), 600);
    EXPECT_NEAR(groups.duration(), 20, 0.001);
    EXPECT_THAT(groups.keyFrames(), ElementsAre(1, 251, 501));
    // Without groups, each frame must be a key frame, so their number equals the number of frames.
    EXPECT_EQ(
        exportVideo({{"Compression Codec", h264}, {"Use Group of Pictures", false}}, frame(gray(), 100), 600)
            .keyFrames()
            .size(),
        600);
}

/// The settings form promises this, because some players only support "baseline".
TEST_F(Mp4Test, UsesTheH264ProfileOfTheSelectedSpeed) {
    const std::pair<const char*, const char*> profiles[] = {{"ultrafast", "Constrained Baseline"},
                                                            {"veryfast", "High"}};
    for (const auto& [speed, profile] : profiles)
        EXPECT_EQ(exportVideo({{"Compression Codec", h264}, {"Compression Speed", speed}},
                              frame(gray()))["profile"],
                  profile);
}

TEST_F(Mp4Test, MatchesTheDurationOfItsFrames) {
    using Span = Lumetra::ExportFilter::FrameSpan;
    // Timestamps count in units of 100 nanoseconds.
    const std::uint64_t second = 10'000'000;
    const FrameHandle picture = frame(gray());
    // All 451 pictures carry the same timestamp, so only the span can tell the duration. The video
    // must last exactly these 9 seconds, which means 451 / 9 = 50.11 frames per second, and not 50
    // as the 450 intervals between the frames would give.
    EXPECT_NEAR(exportVideo({{"Frame Rate", 0}}, picture, 451, Span{time, time + 9 * second, 451}).duration(),
                9, 0.001);
    // A rate that isn't a whole number must not be rounded: 300 / 97.313 = 3.083 seconds, whereas
    // 97 frames per second would give 3.093.
    EXPECT_NEAR(exportVideo({{"Frame Rate", 97.313}}, picture, 300).duration(), 3.083, 0.001);
    EXPECT_NEAR(exportVideo({{"Frame Rate", 97.313}, {"Compression Codec", h264}}, picture, 300).duration(),
                3.083, 0.001);
    EXPECT_NEAR(exportVideo({}, picture, 1).duration(), 1 / 30.0, 0.001);
    // If the encoder received these values unchanged, it would reject them, or worse.
    EXPECT_NEAR(exportVideo({{"Frame Rate", 0.01}}, picture, 2).duration(), 200, 0.001);
    // A bit rate of zero must neither stop the export nor lose frames.
    EXPECT_EQ(exportVideo({{"Target Bit Rate", 0}, {"Maximum Bit Rate", 0}}, picture, 20).frames(), 20);
}

TEST_F(Mp4Test, DeterminesTheFrameRateFromTheTimestamps) {
    // The counts cover a single picture, which has no interval to measure, a very short recording,
    // and a longer one.
    for (const int count : {1, 5, 40}) {
        const auto filter = this->filter({{"Frame Rate", 0}});
        const QString name = path("recording.mp4");
        ASSERT_TRUE(start(*filter, name, false, gray()));
        // The pictures are 20'000 units, or 2 ms, apart, which makes 500 per second.
        for (int i = 0; i < count; ++i)
            filter->writeFrame({}, frame(gray(), char(i), time + i * 20'000), 0);
        filter->closeInstance(0);
        EXPECT_EQ(ProbedVideo(name).frames(), count);
        // 5 frames last 0.01 s and 40 last 0.08 s, so the last frame also gets its full 2 ms. A
        // single picture is shown for one second.
        EXPECT_NEAR(ProbedVideo(name).duration(), count == 1 ? 1 : count / 500.0, 0.0001);
    }
}

TEST_F(Mp4Test, ShowsEachFrameAtItsRecordedTime) {
    // If `shown` is empty, the video must follow `taken`. Otherwise the recorded times can't be
    // used as they are: a pause of 60 s or a clock set back by an hour is closed up, and one
    // picture a day is shown every 1000 s. With long clock steps, i / 2 is an integer division, so
    // pictures 2 and 3 both carry 0.02 s but must appear at 0.02 and 0.03 s.
    const struct {
        const char* name;
        /// The times in seconds at which each picture was taken, and at which the video shows it.
        std::function<double(int)> taken, shown;
        int count;
    } cases[] = {
        {"slower in the dark", [](int i) { return i < 90 ? i / 30. : 3 + (i - 90) / 10.; }, {}, 150},
        {"faster", [](int i) { return i < 40 ? i / 10. : 4 + (i - 40) / 100.; }, {}, 150},
        {"the first ones all at once", [](int i) { return i < 20 ? i / 1000. : (i - 19) / 25.; }, {}, 100},
        {"two pictures", [](int i) { return 2. * i; }, {}, 2},
        {"a pause", [](int i) { return i / 25. + (i > 50 ? 60 : 0); }, [](int i) { return i / 25.; }, 100},
        {"the clock set back", [](int i) { return i / 25. - (i > 50 ? 3600 : 0); },
         [](int i) { return i / 25.; }, 100},
        {"a clock with long steps", [](int i) { return i / 2 / 50.; }, [](int i) { return i / 100.; }, 300},
        {"the same, and a pause", [](int i) { return i / 2 / 50. + (i < 100 ? 0 : 60); },
         [](int i) { return i / 100. - (i < 100 ? 0 : 0.01); }, 300},
        {"one a day", [](int i) { return i * 86400.; }, [](int i) { return i * 1000.; }, 10},
    };
    for (const QString& codec : {h264, mpeg4})
        for (const auto& each : cases) {
            SCOPED_TRACE(each.name);
            // The frame rate 0 makes the exporter take the times from the frames.
            const auto filter = this->filter(
                {{"Frame Rate", 0}, {"Compression Codec", codec}, {"Compression Speed", "medium"}});
            // This can precede the export because the constructor only stores the path. The
            // programs run later, when `times`, `duration` and `colors` are called.
            const ProbedVideo video(path("times.mp4"));
            ASSERT_TRUE(start(*filter, path("times.mp4"), false, gray()));
            for (int i = 0; i < each.count; ++i)
                filter->writeFrame({}, frame(gray(), char(i), time + std::llround(each.taken(i) * 1e7)), 0);
            filter->closeInstance(0);
            const QVector<double> times = video.times();
            // This must hold before the loop below, which reads `times` up to the expected count.
            ASSERT_EQ(times.size(), each.count);
            for (int i = 0; i < each.count; ++i)
                EXPECT_NEAR(times[i], (each.shown ? each.shown : each.taken)(i), 0.011) << i;
            // The last picture needs a duration of its own, or players would not show it.
            EXPECT_GT(video.duration(), times.back());
            // GStreamer must also decode each picture exactly once, without dropping or repeating
            // any to fill uneven intervals. Each pixel takes 3 bytes.
            EXPECT_EQ(video.colors().size(), 3 * each.count * 64 * 48);
        }
}

// Noise hardly compresses, so a video limited to a low bit rate would differ visibly from its
// source. A small error therefore proves that the quality setting took effect although the bit
// rate option is on.
TEST_F(Mp4Test, UsesTheQualityIfTheBitRateIsZero) {
    const DataTypeHandle type = gray(640, 480);
    QByteArray noise(640 * 480, 0);
    for (char& pixel : noise)
        pixel = char(rand());
    const ProbedVideo video = this->exportVideo({{"Compression Codec", h264},
                                                 {"Compression Quality", 5},
                                                 {"Use Bitrate to Set Quality", true},
                                                 {"Target Bit Rate", 0}},
                                                frame(type, noise), 10);
    // This holds all ten frames, but the loop compares only the first one, since it ends at the
    // size of one picture.
    const QByteArray shown = video.grays();
    double error = 0;
    for (int i = 0; i < noise.size(); ++i)
        error += std::abs(std::uint8_t(shown[i]) - std::uint8_t(noise[i]));
    EXPECT_LT(error / noise.size(), 5);
}

// Level 3.0 allows 40500 macroblocks per second. 640 x 480 pixels are 40 x 30 = 1200 macroblocks:
// at the default 30 frames per second they make 36000, which fits, but at 60 they make 72000.
// Level 1.0 allows only 99 macroblocks per frame, so there even one frame per second is too much.
TEST_F(Mp4Test, WarnsIfTheVideoExceedsTheSelectedH264Level) {
    const FrameHandle picture = frame(gray(640, 480));
    exportVideo({{"Compression Codec", h264}, {"Encoder Level", "3.0"}}, picture);
    EXPECT_THAT(reports, testing::IsEmpty());
    exportVideo({{"Compression Codec", h264}, {"Encoder Level", "3.0"}, {"Frame Rate", 60}}, picture);
    exportVideo({{"Compression Codec", h264}, {"Encoder Level", "1.0"}, {"Frame Rate", 1}}, picture);
    // `reports` accumulates over the test, so this means one warning for each of the last two
    // exports. Both still succeed, as `exportVideo` checks.
    EXPECT_EQ(reports.size(), 2);
}

/// This includes the levels outside the video range.
TEST_F(Mp4Test, PreservesAllLumaLevelsOfYuvFrames) {
    // One column for each of the 256 levels, so that column x has the luma x.
    const unsigned width = 256, height = 16;
    for (const VideoFormat format : {VideoFormat::CbYCr422Bt601, VideoFormat::CbYCr422Bt709}) {
        const DataTypeHandle type = VideoDataType::create(8, width, 2 * width, height, format);
        // Each pixel takes two bytes, chroma first and luma second. The chroma stays at the
        // neutral 128, and the loop fills only the odd bytes.
        QByteArray pixels(int(2 * width * height), char(128));
        for (unsigned i = 0; i < width * height; ++i)
            pixels[2 * i + 1] = char(i % width);
        const QString name = path("levels.mp4");
        const auto writer = filter({{"Compression Codec", h264}, {"Compression Quality", 1}});
        ASSERT_TRUE(start(*writer, name, false, type));
        writer->writeFrame({}, frame(type, pixels), 0);
        writer->closeInstance(0);
        // The luma is read as stored, without conversion to gray, which could stretch or clip the
        // levels outside 16 to 235. Row 8 is in the middle of the picture, away from the edges.
        const QByteArray luma = ProbedVideo(name).luma();
        for (unsigned x = 0; x < width; ++x)
            EXPECT_NEAR(std::uint8_t(luma[int(8 * width + x)]), x, 2);
        // The color matrix must be recorded in the file as well, or players would have to guess it
        // and could show wrong colors.
        EXPECT_EQ(ProbedVideo(name)["color_space"],
                  format == VideoFormat::CbYCr422Bt709 ? "bt709" : "smpte170m");
    }
}

TEST_F(Mp4Test, PreservesColorsAndGrayLevels) {
    const QByteArray red("\xC8\x1E\x28", 3);
    const DataTypeHandle type = VideoDataType::create(24, 1280, 3840, 720, VideoFormat::Rgb24);
    for (const QString& codec : {h264, mpeg4}) {
        const QByteArray shown =
            exportVideo({{"Compression Codec", codec}}, frame(type, red.repeated(1280 * 720))).colors();
        ASSERT_EQ(shown.size(), 3 * 1280 * 720);
        for (int i = 0; i < shown.size(); i += 999)
            EXPECT_NEAR(std::uint8_t(shown[i]), std::uint8_t(red[i % 3]), 4) << codec.toStdString() << i;
    }
    // Black and white must survive too: a player that took the range wrongly would shift them by
    // far more than one level.
    for (const int level : {0, 128, 255})
        EXPECT_THAT(levels(exportVideo({{"Compression Codec", h264}}, frame(gray(), char(level))).grays()),
                    Each(AllOf(Ge(level - 1), Le(level + 1))));
}

TEST_F(Mp4Test, CropsOddSizesForCodecsThatRequireEvenOnes) {
    // Both dimensions are odd. H.264 loses the last column and row, while the default MPEG-4 keeps
    // them.
    const FrameHandle odd = frame(gray(641, 481), 100);
    const ProbedVideo cropped = exportVideo({{"Compression Codec", h264}}, odd), whole = exportVideo({}, odd);
    EXPECT_EQ(cropped["width"] + "x" + cropped["height"], "640x480");
    EXPECT_EQ(whole["width"] + "x" + whole["height"], "641x481");
    // Only one of the two exports may cause a report.
    EXPECT_THAT(reports, ElementsAre(testing::Property(&QString::toStdString, StartsWith("2 MPEG-4: "))));
    for (const ProbedVideo& video : {cropped, whole})
        EXPECT_THAT(levels(video.grays()), Each(AllOf(Ge(99), Le(101))));
}

/// Each column is one level brighter than the previous one, regardless of how the samples are stored.
TEST_F(Mp4Test, UsesTheUpper8BitsOfDeepFrames) {
    // As the width is 256, the column number is also the expected brightness after the reduction
    // to 8 bits.
    const unsigned width = 256, height = 16;
    const auto type = [&](unsigned depth, unsigned stride, VideoFormat format, PackType packing) {
        const DataTypeHandle type = VideoDataType::create(depth, width, stride, height, format);
        setPackType(*type, packing);
        return type;
    };
    // `sampleBits` is the distance between two samples in memory, which can exceed the depth: 12
    // bits usually occupy 16, but only 12 if packed. A packed row therefore takes 256 * 12 / 8 =
    // 384 bytes.
    const struct {
        const char* name;
        DataTypeHandle type;
        int sampleBits;
    } cases[] = {
        {"8 bits, padded", type(8, width + 24, VideoFormat::Monochrome, PackType::None), 8},
        {"9 bits", type(9, 2 * width, VideoFormat::Monochrome, PackType::None), 16},
        {"12 bits", type(12, 2 * width, VideoFormat::Monochrome, PackType::None), 16},
        {"12 bits, packed", type(12, 3 * width / 2, VideoFormat::Monochrome, PackType::BitwiseLsb), 12},
        {"16 bits", type(16, 2 * width, VideoFormat::Monochrome, PackType::None), 16},
        {"12 bits of a mosaic", type(12, 2 * width, VideoFormat::BayerRggb, PackType::None), 16},
        {"48 bits", type(48, 6 * width, VideoFormat::Rgb48, PackType::None), 16},
    };
    for (const auto& [name, type, sampleBits] : cases) {
        // For 48 bits per pixel, the depth of one sample is 16, and each pixel has three samples
        // that all get the level of their column.
        const int depth = int(getBitDepth(type)) > 16 ? 16 : int(getBitDepth(type));
        const int samples = getBitDepth(type) == 48 ? 3 : 1;
        QByteArray pixels(int(type->getSize(true)), 0);
        for (unsigned y = 0; y < height; ++y)
            for (unsigned i = 0; i < width * samples; ++i)
                for (int bit = 0; bit < depth; ++bit)
                    if (i / samples << (depth - 8) >> bit & 1) {
                        // The level is shifted to the top 8 bits of the sample and written bit by
                        // bit, least significant first, so one loop serves all layouts. In column
                        // 1 of 12 bits, the value is 1 << 4 = 16, so bit 4 is set. Packed, this is
                        // bit 12 + 4 = 16 of the row, the lowest bit of byte 2; unpacked it is bit
                        // 16 + 4 = 20, in the same byte.
                        const int bitOffset = int(i) * sampleBits + bit;
                        pixels.data()[getStride(type) * y + bitOffset / 8] |= char(1 << bitOffset % 8);
                    }
        const FrameHandle source = frame(type, pixels);
        const QByteArray shown =
            exportVideo({{"Compression Codec", h264}, {"Compression Quality", 1}}, source).grays();
        // Padding must not become part of the picture.
        ASSERT_EQ(shown.size(), int(width * height)) << name;
        for (unsigned x = 0; x < width; ++x)
            EXPECT_NEAR(std::uint8_t(shown[int(width * 8 + x)]), x, 2) << name;
        // The frame may be in use elsewhere, so the export must not convert it in place.
        EXPECT_EQ(std::memcmp(source->getBuffer()->getData(), pixels.constData(), std::size_t(pixels.size())),
                  0);
    }
}

TEST_F(Mp4Test, DeinterlacesInterlacedFrames) {
    // MPEG-4 keeps even a height of 481, so the missing two rows can only come from deinterlacing.
    const DataTypeHandle type = gray(64, 482);
    type->getMutableAttribute(DataType::Attribute::Interlaced) = true;
    EXPECT_EQ(exportVideo({}, frame(type))["height"], "480");
}

TEST_F(Mp4Test, RejectsUnsupportedFormatsSizesAndCodecs) {
    // Returns the error of starting or writing, or an empty text if both succeed. The settings are
    // applied outside of `raisedText`, so an unknown codec must not be refused before the export
    // starts.
    const auto failure = [&](const Settings& settings, const DataTypeHandle& type) {
        const auto filter = this->filter(settings);
        return raisedText([&] {
            start(*filter, path("refused.mp4"), false, type);
            filter->writeFrame({}, frame(type), 0);
        });
    };
    const auto type = [](unsigned depth, unsigned stride, VideoFormat format) {
        return VideoDataType::create(depth, 64, stride, 48, format);
    };
    const std::string unsupported =
        "Failed to initialize export. Video format \"*\" not supported. Please convert the video to another "
        "format or choose a different codec.";
    const std::string unsupportedByAll = "Failed to initialize export. Video format \"*\" not supported. "
                                         "Please choose another pixel type in the camera's settings.";
    // An empty `failure` means that the export must succeed. The frame rate matters for one case:
    // with 0, the same excessive height is refused with a different beginning of the message.
    const struct {
        QString codec;
        DataTypeHandle type;
        std::string failure;
        int frameRate = 30;
    } cases[] = {
        {"H.264 (using x264)", type(8, 128, VideoFormat::YCbCr422Bt601), unsupported},
        {"H.264 (using x264)", type(8, 128, VideoFormat::CbYCr422Bt601), ""},
        {"MPEG-4", type(32, 256, VideoFormat::Rgb32), unsupportedByAll},
        {"MPEG-4", type(20, 256, VideoFormat::Monochrome), unsupportedByAll},
        {"MPEG-4", type(0, 128, VideoFormat::Monochrome), unsupportedByAll},
        {"MPEG-4", gray(8192, 16),
         "Export failed to start. MPEG-4 takes pictures of up to 8191 x 8191 pixels, H.264 (using x264) of "
         "up to 16384 x 16384."},
        {"H.264 (using x264)", gray(16, 16386),
         "Export failed to start. H.264 takes pictures of up to 16384 x 16384 pixels. Please export a part "
         "of them, or make them smaller."},
        {"H.264 (using x264)", gray(16, 16386),
         "Failed to initialize export. H.264 takes pictures of up to 16384 x 16384 pixels. Please export a "
         "part of them, or make them smaller.",
         0},
        {"H.264 (using x264)", gray(64, 1),
         "Export failed to start. H.264 and H.265 need pictures with at least 2 rows and 2 columns. Please "
         "choose the codec \"MPEG-4\", or larger pictures in the camera's settings."},
        {"MPEG-4", gray(64, 1), ""},
        {"H.265", gray(8, 8),
         "Export failed to start. The codec can't encode pictures of 8 x 8 pixels with these settings "
         "(Invalid argument). Please choose another codec."},
        {"MPEG", gray(), "Failed to initialize export. Unsupported codec \"MPEG\"."},
        {"SMPTE VC-3", gray(),
         "Failed to initialize export. This codec is only available for the MOV and MXF formats."},
        {"No Compression", gray(),
         "Export failed to start. Exporting uncompressed video to MPEG-4 is not supported. Choose another "
         "video format."},
        {"FFV1", gray(), "Export failed to start. Unable to write headers to file. Invalid argument"},
    };
    for (const auto& [codec, type, expected, frameRate] : cases) {
        std::string error = failure({{"Frame Rate", frameRate}, {"Compression Codec", codec}}, type);
        const std::string name = text("\"", type->toString(), "\"");
        // Messages about formats quote the description of the type. It is replaced by an asterisk
        // so that the expected texts don't depend on its wording.
        if (const auto at = error.find(name); at != std::string::npos)
            error.replace(at, name.size(), "\"*\"");
        EXPECT_EQ(error, expected) << codec.toStdString() << ' ' << name;
        // A refused export must not leave a file behind. The removal below gives the next case an
        // empty place to start from.
        EXPECT_EQ(QFile::exists(path("refused.mp4")), expected.empty());
        QFile::remove(path("refused.mp4"));
    }
}

/// On computers that have the hardware, the video is created.
TEST_F(Mp4Test, ReportsMissingHardwareEncoders) {
    const std::pair<QString, QString> codecs[] = {
        {"H.264 (using Intel Quick Sync)", "Intel Quick Sync"},
        {"H.265 (using Intel Quick Sync)", "Intel Quick Sync"},
        {"H.264 (using NVIDIA)", "NVIDIA encoding"},
        {"H.265 (using NVIDIA)", "NVIDIA encoding"},
    };
    for (const auto& [codec, hardware] : codecs) {
        const auto filter = this->filter({{"Compression Codec", codec}});
        // The result depends on the computer, so both success and this one message are accepted,
        // but no other error.
        EXPECT_THAT(raisedText([&] { start(*filter, path("film.mp4"), false, gray(640, 480)); }),
                    testing::AnyOf("", "Export failed to start. Hardware does not support " +
                                           hardware.toStdString() + '.'));
    }
}

TEST_F(Mp4Test, RejectsAChangedFrameSizeButAcceptsAChangedFormat) {
    const auto filter = this->filter({});
    ASSERT_TRUE(start(*filter, path("film.mp4"), false, gray()));
    filter->writeFrame({}, frame(gray(), 100), 0);
    // The color frame has the same size, so it is converted to the format of the running film.
    filter->writeFrame({}, frame(VideoDataType::create(24, 64, 192, 48, VideoFormat::Bgr24), 100), 0);
    // A changed size raises an error but doesn't end the film: closing still succeeds, and the two
    // earlier frames are kept.
    EXPECT_EQ(raisedText([&] { filter->writeFrame({}, frame(gray(32, 24)), 0); }),
              "Failed to export frame. The pictures have changed from 64 x 48 to 32 x 24.");
    EXPECT_TRUE(filter->closeInstance(0));
    // After closing, a further frame is refused by the return value, without an error.
    EXPECT_FALSE(filter->writeFrame({}, frame(gray()), 0)) << "the film is complete";
    const QByteArray shown = ProbedVideo(path("film.mp4")).grays();
    EXPECT_EQ(shown.size(), 2 * 64 * 48);
    EXPECT_THAT(levels(shown), Each(AllOf(Ge(98), Le(102))));
}

// Failures, and videos that aren't completed

class Mp4FailureTest : public Mp4Test {
protected:
    /// Writes noise until an error occurs. Returns the error.
    std::string fill(const QString& name) { return fill(name, *filter({})); }
    // Each picture is the same noise shifted by 1000 bytes, so neither a single frame nor the
    // difference between two compresses well and the limit is reached soon. After a failure,
    // closing must not raise a second error, even if the export never started.
    std::string fill(const QString& name, Lumetra::ExportFilter& filter) {
        const DataTypeHandle type = gray(640, 480);
        QByteArray noise(640 * 480, 0);
        for (char& pixel : noise)
            pixel = char(rand());
        std::string failure = raisedText([&] {
            start(filter, name, false, type);
            for (int i = 0; i < 2000; ++i) {
                std::rotate(noise.begin(), noise.begin() + 1000, noise.end());
                filter.writeFrame({}, frame(type, noise), 0);
            }
        });
        EXPECT_EQ(raisedText([&] { filter.closeInstance(0); }), "");
        return failure;
    }
    // Compares the frames listed in the file with those that can be decoded. A cut-off last
    // picture would make the decoded data too short.
    static void expectWhole(const ProbedVideo& video) {
        EXPECT_GT(video.frames(), 5);
        EXPECT_EQ(video.grays().size(), video.frames() * 640 * 480);
    }
};

TEST_F(Mp4FailureTest, ReportsAFolderWithoutWritePermission) {
    const auto filter = this->filter({}); // only this user may be able to read its module
    const FolderWithoutRights closed(folder.path());
    EXPECT_EQ(fill(path("film.mp4"), *filter), "Export failed to start. Unable to open file \"" +
                                                   path("film.mp4").toStdString() +
                                                   "\" for export (-13). Permission denied");
}

TEST_F(Mp4FailureTest, KeepsCompleteFramesAtTheMaximumFileSize) {
    {
        // The limit ends with the braces, before the video is probed, because decoding writes its
        // pictures to a file beside the film.
        const FullDisk disk(3 << 20);
        EXPECT_EQ(fill(path("film.mp4")), "Failed to export frame. The file can't grow any more.");
    }
    expectWhole(ProbedVideo(path("film.mp4")));
    {
        // One picture of noise has 307'200 bytes before compression, so not even the first fits
        // here.
        const FullDisk disk(100'000);
        EXPECT_EQ(fill(path("none.mp4")), "Failed to export frame. The file can't grow any more.");
    }
    EXPECT_FALSE(QFile::exists(path("none.mp4"))) << "a film without a picture";
}

TEST_F(Mp4FailureTest, KeepsCompleteFramesIfTheDriveIsFull) {
    const UnreliableDrive drive(40 << 20);
    if (!drive.isMounted())
        GTEST_SKIP() << "Only root can mount a drive.";
    EXPECT_EQ(fill(drive.folder() + "/film.mp4"), "Failed to export frame. Drive is full.");
    expectWhole(ProbedVideo(drive.folder() + "/film.mp4"));
}

/// Like many others, the drive of this file reports a limit that it doesn't have.
TEST(Mp4SpaceCheck, AllowsFilesLargerThan4Gigabytes) {
    // The file itself stays empty; the size of 5 GiB is only passed on. It needs the suffix LL,
    // since 5 << 30 doesn't fit into a 32-bit int.
    QTemporaryFile file("/dev/shm/film");
    ASSERT_TRUE(file.open());
    EXPECT_EQ(raisedText([&] { Mp4::checkSpaceForIndex(file.handle(), 5LL << 30, 1000, 1000); }), "");
}

/// The file looks as if the program had crashed or the power had been cut.
TEST_F(Mp4FailureTest, LeavesAPlayableFileAfterACrash) {
    const auto filter = this->filter({{"Frame Rate", 0}});
    const DataTypeHandle type = gray(640, 480);
    start(*filter, path("film.mp4"), false, type);
    // On some network folders, reading the file would end the writing.
    makeUnreadable(path("film.mp4"));
    int written = 0;
    // Counts each attempt, because `waitFor` below calls this an unknown number of times. The
    // timestamps are 400'000 units apart, which makes 25 frames per second.
    const auto write = [&] {
        ++written;
        return filter->writeFrame({}, frame(type, char(written), time + written * 400'000), 0);
    };
    while (written < 30) // these determine the frame rate
        ASSERT_TRUE(write());
    const std::int64_t head = QFile(path("film.mp4")).size();
    // Keeps recording until more than the beginning has reached the file. The copy taken then is
    // what a crash would leave, as the film is still open.
    EXPECT_TRUE(waitFor([&] { return write() && QFile(path("film.mp4")).size() > head; }));
    EXPECT_TRUE(QFile::copy(path("film.mp4"), path("cut off.mp4")));
    expectWhole(ProbedVideo(path("cut off.mp4")));
    EXPECT_TRUE(filter->closeInstance(0));
    // The count in the completed file must include all frames, also those written while waiting.
    EXPECT_EQ(ProbedVideo(path("film.mp4"))["nb_frames"].toInt(), written);
    expectWhole(ProbedVideo(path("film.mp4")));
}

TEST_F(Mp4FailureTest, CompletesVideosThatWereNotClosed) {
    {
        // The filter is destroyed at the end of this block without `closeInstance`, and must
        // complete both files itself. The threads are joined before that, so none still uses it.
        const auto filter = this->filter({});
        const DataTypeHandle type = gray();
        filter->createInstances({}, {type, type}, {{}, {}}, {"A", "B"}, {{}, {}});
        std::vector<std::thread> cameras;
        // Two cameras open and write at the same time, each to its own instance. The number is
        // captured by value because the loop changes it while the threads run.
        for (int camera = 0; camera < 2; ++camera)
            cameras.emplace_back([&, camera] {
                filter->openInstance(path(QString::number(camera)), false, type, camera);
                for (int i = 0; i < 50; ++i)
                    filter->writeFrame({}, frame(type, char(i)), unsigned(camera));
            });
        for (std::thread& camera : cameras)
            camera.join();
    }
    for (const char* name : {"0", "1"})
        EXPECT_EQ(ProbedVideo(path(name)).frames(), 50);
}

} // namespace
