/*
 * Checks the file names that an export gives to its outputs and to single frames. Each test adds
 * streams to the active recording, adjusts a request through a callback, and compares the names
 * made for one stream. Names consist of the recording's name, the camera's name and, depending on
 * the request, a frame number, a timestamp or the start time of a partial export. Names that would
 * collide get a counter at the end.
 */
#include "application/engine/export/export_file_names.h"

#include "tests/application/engine/recording/active_recording.h"
#include "tests/raised_text.h"

using namespace Ostrel;
using Change = std::function<void(ExportSettings&)>;

namespace {

class ExportFileNamesTest : public ActiveRecordingTest {
protected:
    /// Returns the path relative to the export's folder.
    QString shortened(const QString& path) const {
        EXPECT_TRUE(path.startsWith(folder.path() + '/')) << path;
        // The additional character is the slash after the folder.
        return path.mid(folder.path().size() + 1);
    }
    // The stream is an index from 0, and lastFrame sets how many digits the frame numbers get.
    ExportFileNames names(int stream, const Change& change, std::uint64_t lastFrame = 1499) const {
        const ExportSettingsHandle settings = request();
        // The change comes before the construction, because the constructor already raises an
        // error for an invalid combination of options.
        change(*settings);
        return ExportFileNames(*settings, *recording, *recording->cameraData->at(stream), lastFrame);
    }
};

TEST_F(ExportFileNamesTest, AddsTheFrameNumberAndTimestampAsConfigured) {
    addStream("Cam 1", 1500);
    struct Case {
        bool addFrameNumber;
        ExportSettings::FileNameTimestamp fileNameTimestamp;
        std::uint64_t lastFrame, number;
        const char* end;
    };
    for (const Case& c : {
             // Frame 41 becomes 42 because names count from 1, and it is padded to the four digits
             // of 1499. A last frame of 9 needs one digit, and 10 needs two. In the last case the
             // time is 13:45:12.510, which is 49,512,510 ms after midnight.
             Case{true, ExportSettings::None, 1499, 41, "_0042"},
             Case{true, ExportSettings::None, 9, 0, "_1"},
             Case{true, ExportSettings::None, 10, 0, "_01"},
             Case{false, ExportSettings::Raw, 9, 0, "_133590447125000000"},
             Case{false, ExportSettings::Automatic, 9, 0, "_2024-05-01_13-45-12.500"},
             Case{true, ExportSettings::MillisecondsSinceStartOfDay, 9, 1, "_2_49512510"},
         }) {
        ExportFileNames files = names(
            0,
            [&](ExportSettings& request) {
                request.oneFramePerFile = true;
                request.addFrameNumber = c.addFrameNumber;
                request.fileNameTimestamp = c.fileNameTimestamp;
            },
            c.lastFrame);
        EXPECT_EQ(shortened(files.nextFrame(c.number, RecordedFrames::timeOf(c.number))),
                  QStringLiteral("Recording_2024-05-01_13_45_10_Cam_1%1.fake").arg(c.end));
    }
    // These settings shape the Automatic timestamp: May 1 is day 122 of the leap year 2024, and a
    // precision of 1 leaves a single decimal.
    changeSettings([](Application::Settings& settings) {
        settings.TimeStringFormat = settings.UtcDayOfYear;
        settings.TimestampPrecision = 1;
    });
    ExportFileNames files = names(0, [](ExportSettings& request) {
        request.oneFramePerFile = true;
        request.fileNameTimestamp = ExportSettings::Automatic;
    });
    EXPECT_THAT(files.nextFrame(0, RecordedFrames::firstTime).toStdString(),
                testing::EndsWith("_Cam_1_Day_122_-_13-45-12.5.fake"));
    // Without a number or a timestamp the frames' names couldn't be told apart, so this is refused
    // at construction.
    EXPECT_EQ(raisedText([&] { names(0, [](ExportSettings& request) { request.oneFramePerFile = true; }); }),
              "Can't export because both the frame number and timestamp file naming option is not selected");
}

TEST_F(ExportFileNamesTest, GivesFramesWithTheSameTimeDifferentNames) {
    addStream("Cam 1", 10);
    ExportFileNames files = names(0, [](ExportSettings& request) {
        request.oneFramePerFile = true;
        request.fileNameTimestamp = ExportSettings::MillisecondsSinceStartOfDay;
    });
    QStringList ends;
    const std::int64_t nextDay = 24 * 3600 * Common::Timestamp::ticksPerSecond;
    // A millisecond has 10,000 ticks. A time 2,000 ticks later falls into the same millisecond and
    // gets "_2", while 10,000 ticks give the next one. The same time a day later has the first
    // number again and gets "_3".
    for (const std::int64_t ticks : {std::int64_t(0), std::int64_t(2000), std::int64_t(10000), nextDay})
        ends += files.nextFrame(0, RecordedFrames::firstTime + ticks).section("Cam_1", 1);
    EXPECT_EQ(ends,
              QStringList({"_49512500.fake", "_49512500_2.fake", "_49512501.fake", "_49512500_3.fake"}));
}

TEST_F(ExportFileNamesTest, AddsTheStartTimeToPartialExports) {
    const auto stream = addStream("Cam 1", 10);
    struct Case {
        Common::Timestamp start, stop;
        const char* end;
    };
    // Only a range from the first to the last frame counts as complete. Unset times and a stop one
    // tick early both add the start time, and a start 200,000 ticks later shows up as 20 ms.
    for (const Case& c :
         {Case{stream->firstTime, stream->lastTime, ""}, Case{{}, {}, "_Start 2024-05-01 13.45.12.500"},
          Case{stream->firstTime + 200'000, stream->lastTime, "_Start 2024-05-01 13.45.12.520"},
          Case{stream->firstTime, stream->lastTime - 1, "_Start 2024-05-01 13.45.12.500"}}) {
        ExportFileNames files = names(0, [&](ExportSettings& request) {
            request.startTime = c.start;
            request.stopTime = c.stop;
        });
        EXPECT_EQ(shortened(files.output()),
                  QStringLiteral("Recording_2024-05-01_13_45_10_Cam_1%1.fake").arg(c.end));
        // Without one file per frame there is a single output, so no frame gets a name of its own.
        EXPECT_EQ(files.nextFrame(0, stream->firstTime), "");
    }
}

TEST_F(ExportFileNamesTest, GivesEachCameraAUniqueFolderAndFileName) {
    // These names contain a parent folder reference, a path separator, and two that become equal
    // once the blank is replaced.
    for (const char* name : {"..", "a b", "a_b", "a/../b"})
        addStream(name, 1);
    // Folders keep the blank but file names don't, so the third file gets "_2" even though its
    // folder differs from the second one's.
    const char* const expected[] = {
        "_/Recording_2024-05-01_13_45_10__.fake", "a b/Recording_2024-05-01_13_45_10_a_b.fake",
        "a_b/Recording_2024-05-01_13_45_10_a_b_2.fake", "a_.._b/Recording_2024-05-01_13_45_10_a_.._b.fake"};
    for (int i = 0; i < 4; ++i) {
        ExportFileNames files = names(i, [&](ExportSettings& request) {
            request.createCameraFolders = true;
            // Each stream has a single frame, so this range is complete and no start time is
            // added.
            request.startTime = RecordedFrames::firstTime;
            request.stopTime = RecordedFrames::firstTime;
        });
        EXPECT_EQ(shortened(files.output()), expected[i]);
    }
}

} // namespace
