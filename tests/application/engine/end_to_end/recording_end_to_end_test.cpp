/*
 * Records the numbered pictures of a test clip through the application and checks that the same
 * pictures come back in review and in exported files. A test adds virtual cameras, starts the
 * recording, runs the event loop for a while, stops, and then compares clip numbers, timestamps
 * and file names. The fixture's helpers wait for the end of a recording or export, so that files
 * and recording data are read only afterwards. Other tests disturb this course with a full disk, a
 * slow drive, a pause, an automatic restart or a search for recordings, and look at the messages
 * and lists that remain.
 */
#include "application/engine/cameras/live_cameras.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "tests/application/engine/operations_test.h"
#include "tests/clip_image.h"
#include "tests/full_disk.h"
#include "tests/read_tiff.h"
#include "tests/unresponsive_drive/unresponsive_drive.h"
#include "tests/virtual_camera.h"

#include <QDir>

#include <fstream>

using namespace Ostrel;
using namespace std::chrono_literals;
using namespace testing;

namespace {

/// Collects the numbers of the clip's pictures that a virtual camera shows.
class PictureCounter : public NotifyCameraFrame {
public:
    bool notifyFrame(CameraFrame::Handle frame) override {
        // The lock lets frames arrive on another thread while the test reads the list.
        const std::lock_guard lock(m_mutex);
        m_numbers.push_back(clipNumber(*frame->frame()));
        return true;
    }
    // Returns a copy made under the lock, so the caller can search it while further frames arrive.
    std::vector<int> numbers() const {
        const std::lock_guard lock(m_mutex);
        return m_numbers;
    }

private:
    mutable std::mutex m_mutex;
    std::vector<int> m_numbers;
};

/// Inserts the numbers of missing pictures, and returns how many were missing.
int fillGap(std::vector<int>& numbers) {
    // The numbers must be those of clip pictures. A negative number would match no successor, and
    // the loop below wouldn't end. An empty list or a single number has no gap.
    int missing = 0;
    for (std::size_t i = 1; i < numbers.size(); ++i) {
        // The clip repeats, so its last picture is followed by number 0. A picture that appears
        // twice in a row therefore counts as a gap of pictureCount - 1 pictures.
        const int next = (numbers[i - 1] + 1) % TestClip::pictureCount;
        if (numbers[i] == next)
            continue;
        // The inserted number is the predecessor in the next turn, so a longer gap is filled step
        // by step: in a clip with more than six pictures, 3, 6 becomes 3, 4, 6 and then 3, 4, 5,
        // 6, with two missing.
        numbers.insert(numbers.begin() + std::ptrdiff_t(i), next);
        ++missing;
    }
    return missing;
}

int clipNumberIn(const QString& path) {
    return clipNumber(path.endsWith(".tif") ? readTiff(path) : QImage(path));
}

class RecordingEndToEnd : public OperationsTest {
protected:
    // The native format is the one whose recordings can be reviewed, which most checks here depend
    // on.
    RecordingEndToEnd() { formatName = ExportFilterManager::nativeFormatName(); }

    // The name is derived from the key, for example "Cam 10" for key 10. The tests look for
    // streams, folders and files by this name.
    void addVirtualCamera(CameraKey key) {
        application->cameraManager()->insertCamera(virtualCameraSettings(QStringLiteral("Cam %1").arg(key)),
                                                   key);
        displays->selected.insert(key);
    }
    /// Stops the recording and returns it.
    auto stopRecording() {
        operations->stop(false);
        // The recording may still be running when stop() returns. Reading its information or files
        // before this wait would show an unfinished state.
        EXPECT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
        // This can be null if there is no active recording, so the tests assert the handle before
        // they use it.
        return recordings->activeRecordingInfo();
    }
    /// Returns a request to export all cameras to a format with its default settings.
    ExportSettingsHandle exportTo(const QString& format, const QString& folder) const {
        const auto request = boost::make_shared<ExportSettings>();
        request->format = format;
        // Each request has its own filter. A test can use it after the export to open the exported
        // file for reading.
        request->filter = boost::make_shared<ExportFilterWrapper>(
            format, application->exportFilterManager()->modulePath(format), theApplication.get(),
            Operation::Export);
        request->folder = folder;
        request->cameras = keysOf(application->cameraManager()->cameras(true));
        return request;
    }
    // Returns after the export has ended, so the caller can read the files at once. The request
    // must be complete before the call.
    void carryOut(const ExportSettingsHandle& request) {
        operations->startExport(request);
        // Key 0 asks about the export as a whole instead of a single camera.
        EXPECT_TRUE(waitFor([&] { return !operations->isExporting(0); }));
        EXPECT_FALSE(operations->exportFailed());
    }
    // Keeps timers and queued signals running on the main thread while time passes, which a plain
    // sleep would prevent.
    static void processEventsFor(std::chrono::milliseconds time) {
        QElapsedTimer elapsed;
        elapsed.start();
        // Each call handles events for at most about 10 ms, so a steady flow of events can't keep
        // the loop far beyond the requested time.
        while (elapsed.elapsed() < time.count())
            QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
    }
};

} // namespace

TEST_F(RecordingEndToEnd, RecordsReviewsAndExportsFourCameras) {
    // These keys differ from the stream indexes 0 to 3 and from the review keys 1 to 4, so
    // confusing one with another makes the test fail.
    const std::vector<CameraKey> cameras = {10, 20, 30, 40};
    const CameraKey pausedCamera = 20;
    for (const CameraKey key : cameras)
        addVirtualCamera(key);

    // The application gets the addresses of the counters. A map's elements stay in place when
    // others are added, so these addresses remain valid.
    std::map<CameraKey, PictureCounter> counters;
    operations->startRecording();
    // The listeners are added after the recording starts and removed before it stops. What they
    // count must therefore be an unbroken part of what is recorded.
    for (const CameraKey key : cameras)
        operations->addFrameListener(key, &counters[key]);
    processEventsFor(4s);
    // The pause lasts about a second and leaves a gap in this camera's recording, while its
    // listener still gets the live pictures.
    operations->togglePause({pausedCamera});
    processEventsFor(1s);
    operations->togglePause({pausedCamera});
    operations->addEvent();
    processEventsFor(5s);
    for (const CameraKey key : cameras)
        operations->removeFrameListener(key, &counters[key]);
    const auto recording = stopRecording();
    ASSERT_TRUE(recording);
    ASSERT_EQ(recording->cameraData->size(), cameras.size());
    Lumetra::ExportFilter::EventMarkers events;
    EXPECT_TRUE(recording->reader->eventMarkers(events));
    EXPECT_EQ(events.size(), 1u);

    const Common::Timestamp start = recording->cameraData->front()->firstTime;
    // Exports below are limited to one second of the recording, beginning three seconds after the
    // first stream's first frame. Frames exactly at either end count as inside.
    const Common::Timestamp from = start + 3 * Common::Timestamp::ticksPerSecond;
    const Common::Timestamp to = start + 4 * Common::Timestamp::ticksPerSecond;
    /// The clip's pictures in each recorded stream, and how many of them are between the two times.
    std::map<CameraHandle, std::vector<int>> pictures;
    std::map<CameraHandle, int> picturesBetween;
    for (const auto& stream : *recording->cameraData) {
        // The streams are in the order in which the cameras were added, and review cameras are
        // numbered from 1. Stream 1 thus belongs to live camera 20 and is reviewed as camera 2,
        // still under the name "Cam 20".
        const CameraKey key = cameras.at(std::size_t(stream->stream));
        const CameraHandle camera = application->cameraManager()->reviewCamera(CameraKey(stream->stream) + 1);
        EXPECT_EQ(camera->name(), QStringLiteral("Cam %1").arg(key));
        std::vector<int>& numbers = pictures[camera];
        for (std::uint64_t n = 0; n < stream->frameCount; ++n) {
            const Common::FrameHandle frame = camera->readFrame(n, true);
            ASSERT_TRUE(frame);
            const Common::Timestamp time = frame->getTimestamp();
            numbers.push_back(clipNumber(*frame));
            // This must hold before fillGap() gets the numbers, because a negative one would keep
            // it running forever.
            ASSERT_GE(numbers.back(), 0);
            // Looking up a frame by its own timestamp must give the same picture as reading it by
            // its index.
            EXPECT_EQ(clipNumber(*camera->readFrameAtTime(time, true)), numbers.back());
            // The comparison adds 1 or 0, so the camera gets an entry even if none of its frames
            // is in the interval.
            picturesBetween[camera] += time >= from && time <= to;
        }
        // The gap is filled in a copy, because the exported files are compared with the numbers as
        // recorded.
        std::vector<int> all = numbers;
        EXPECT_EQ(fillGap(all) > 0, key == pausedCamera);
        const std::vector<int> counted = counters[key].numbers();
        // An empty sequence would be found in any other, so the search below only means something
        // if enough pictures were counted.
        EXPECT_GT(counted.size(), 50u);
        EXPECT_NE(std::search(all.begin(), all.end(), counted.begin(), counted.end()), all.end());
    }

    for (const QString format : {"bitmap", "jpeg", "tiff"}) {
        const QTemporaryDir exports;
        const ExportSettingsHandle request = exportTo(format, exports.path());
        // With one numbered file per frame, each file can be traced back to the frame it was made
        // from.
        request->oneFramePerFile = request->addFrameNumber = true;
        request->startTime = from;
        request->stopTime = to;
        carryOut(request);
        for (const auto& [camera, numbers] : pictures) {
            const QString pattern = "*_" + camera->name().replace(' ', '_') + "_*";
            const QStringList files = QDir(exports.path()).entryList({pattern}, QDir::Files);
            // One file more or less is tolerated at the edges of the interval.
            EXPECT_NEAR(files.size(), picturesBetween[camera], 1);
            for (const QString& file : files) {
                // File names count frames from 1 and the list counts from 0, so a name ending in
                // "_0042" is compared with element 41.
                const int number = QFileInfo(file).baseName().section('_', -1).toInt();
                EXPECT_EQ(clipNumberIn(exports.filePath(file)), numbers.at(std::size_t(number) - 1)) << file;
            }
        }
    }
    EXPECT_THAT(application.messages(), IsEmpty());
}

TEST_F(RecordingEndToEnd, ExportsOneCameraWithItsNameFramesAndEvents) {
    addVirtualCamera(10);
    addVirtualCamera(20);
    operations->startRecording();
    processEventsFor(300ms);
    operations->addEvent();
    // Events are kept by their time, so some time has to pass between the two.
    processEventsFor(200ms);
    operations->addEvent();
    processEventsFor(200ms);
    const auto recording = stopRecording();
    ASSERT_TRUE(recording);
    ASSERT_EQ(recording->events.size(), 2u);

    const QTemporaryDir exports;
    const ExportSettingsHandle request = exportTo(formatName, exports.path());
    // Review camera 2 is the second stream, the one recorded from live camera 20.
    request->cameras = {2};
    carryOut(request);
    const QString file = exports.filePath(recording->name + ".vl");
    // The same filter that wrote the file now reads it, so this has to wait until carryOut() has
    // returned.
    ASSERT_TRUE(request->filter->openForReading(file));
    const auto streams = request->filter->cameraData();
    ASSERT_EQ(streams->size(), 1u);
    EXPECT_EQ(streams->front()->name, "Cam 20");
    const CameraHandle recorded = application->cameraManager()->reviewCamera(2);
    EXPECT_EQ(streams->front()->frameCount, recorded->description().frameCount);
    for (std::uint64_t n = 0; n < streams->front()->frameCount; ++n) {
        // The exported file holds a single stream, which is number 0 there although it was the
        // second one in the recording.
        const Common::FrameHandle copy = request->filter->readFrame(0, n),
                                  original = recorded->readFrame(n, true);
        ASSERT_TRUE(copy);
        EXPECT_EQ(copy->getTimestamp(), original->getTimestamp());
        EXPECT_EQ(clipNumber(*copy), clipNumber(*original));
    }

    Lumetra::ExportFilter::EventMarkers events;
    EXPECT_TRUE(request->filter->eventMarkers(events));
    EXPECT_EQ(events.size(), 2u);
    const QTemporaryDir parts;
    const ExportSettingsHandle part = exportTo(formatName, parts.path());
    // Ending one tick before the second event must leave just the first one in the file.
    part->stopTime = recording->events.rbegin()->first - 1;
    carryOut(part);
    // A partial export has a longer file name, so the file is found by its ending. If there is
    // none, value(0) gives an empty entry and the assertion fails instead of an invalid access.
    ASSERT_TRUE(part->filter->openForReading(QDir(parts.path()).entryInfoList({"*.vl"}).value(0).filePath()));
    events.clear();
    EXPECT_TRUE(part->filter->eventMarkers(events));
    EXPECT_THAT(events, ElementsAre(Pair(recording->events.begin()->first.ticks(), "")));
    EXPECT_THAT(application.messages(), IsEmpty());
}

TEST_F(RecordingEndToEnd, CompressesWithoutLossAtTheBestQuality) {
    changeSettings([this](Application::Settings& settings) {
        // The recording is written twice at the same time: as one TIFF file per image, which
        // serves as the reference, and in the native format, which is the one exported below.
        settings.Record.FileSinkSettings = {format("tiff", true), format(formatName)};
    });
    Camera::Settings settings = virtualCameraSettings("Cam 10");
    settings.CompressionFilterModule = "waveletcodec.dll";
    application->cameraManager()->insertCamera(settings, 10);
    displays->selected.insert(10);
    operations->startRecording();
    processEventsFor(1s);
    const auto recording = stopRecording();
    ASSERT_TRUE(recording);
    // A picture has 640 * 480 = 307,200 pixels. The file has to stay below half a byte for each of
    // them, which shows that the frames really were compressed.
    EXPECT_LT(QFileInfo(recording->path).size(),
              qint64(recording->cameraData->front()->frameCount) * 640 * 480 / 2);

    const QTemporaryDir exports;
    const ExportSettingsHandle request = exportTo("tiff", exports.path());
    request->oneFramePerFile = request->addFrameNumber = true;
    // The range reaches from the first to the last frame, so the number of files must match the
    // frame count exactly.
    request->startTime = recording->cameraData->front()->firstTime;
    request->stopTime = recording->cameraData->front()->lastTime;
    carryOut(request);
    const QStringList copies = QDir(exports.path()).entryList(QDir::Files);
    EXPECT_EQ(std::uint64_t(copies.size()), recording->cameraData->front()->frameCount);
    for (const QString& copy : copies) {
        const int number = QFileInfo(copy).baseName().section('_', -1).toInt();
        // Both sides count images from 1, but the recorded files have six digits: number 42 is
        // read from "Image_000042.tif".
        const QImage original = readTiff(folder.filePath(QStringLiteral("%1/tiff/Cam 10/Image_%2.tif")
                                                             .arg(recording->name)
                                                             .arg(number, 6, 10, QChar('0'))));
        // Two images that both failed to load would compare as equal, so the reference has to be
        // checked first.
        EXPECT_FALSE(original.isNull());
        EXPECT_EQ(readTiff(exports.filePath(copy)), original) << number;
    }
    EXPECT_THAT(application.messages(), IsEmpty());
}

TEST_F(RecordingEndToEnd, SkipsImagesWhoseFormatDiffersFromTheFirst) {
    FileSink recorder(format(formatName), Operation::Record);
    // There are eight bits per pixel, which fits the buffers of width * height bytes below.
    const auto type = [](std::uint32_t width, std::uint32_t height) {
        return Common::VideoDataType::create(8, width, width, height, Common::VideoFormat::Monochrome);
    };
    CameraDescriptions cameras;
    cameras[1].name = "Cam 1";
    cameras[1].dataType = type(8, 8);
    const QDir written = recorder.start(cameras, Common::Timestamp::now());
    std::int64_t time = 0;
    // The first image matches the announced 8 x 8 type. The images get the times 1 to 5, and only
    // those at 1 and 4 have that size.
    for (const auto& [width, height] : {std::pair(8, 8), {4, 4}, {4, 4}, {8, 8}, {8, 2}}) {
        const auto frame = Common::Frame::create(type(width, height), Common::Buffer::create(width * height),
                                                 Common::Timestamp(++time), 0);
        // Skipping an image isn't a write error, so the call succeeds for the differing ones too.
        EXPECT_TRUE(recorder.writeFrame(boost::make_shared<CameraFrame>(CameraFrame::Live, frame, 1)));
    }
    recorder.stop();
    ASSERT_TRUE(recorder.openForReading(written.entryInfoList(QDir::Files).value(0).filePath()));
    EXPECT_EQ(recorder.cameraData()->front()->frameCount, 2u);
    // The second stored frame is the fourth one written, because those at times 2 and 3 were left
    // out.
    EXPECT_EQ(recorder.readFrame(0, 1)->getTimestamp().ticks(), 4);
    // Three images are skipped but two messages are expected: the second 4 x 4 image follows one
    // of the same size and adds none.
    EXPECT_EQ(application.messages().size(), 2);
}

TEST_F(RecordingEndToEnd, ReportsWhyARecordingFailed) {
    changeSettings(
        [this](Application::Settings& settings) { settings.Record.FileSinkSettings = {format("tiff")}; });
    addVirtualCamera(10);
    // The limit has to be in place before the recording starts and must last until it has failed.
    const FullDisk disk(3'000'000);
    operations->startRecording();
    // Nobody stops this recording; it has to end by itself after the write error.
    EXPECT_TRUE(waitFor([&] { return !operations->isRecording(0); }));
    EXPECT_THAT(application.messages().back().toStdString(),
                AllOf(StartsWith("Recording to tiff has failed."), EndsWith("File too large")));
}

TEST_F(RecordingEndToEnd, ListsRecordingsCorrectlyIfRefreshedWhileRecording) {
    changeSettings([this](Application::Settings& settings) {
        // The folder that is recorded to is also searched for recordings, so the search can come
        // across the unfinished one.
        settings.Review.UserReviewDirs = {{folder.path(), true}};
        settings.UseNamedRecordings = true;
    });
    addVirtualCamera(1);
    for (int round = 0; round < 3; ++round) {
        // The first two rounds keep their default names and the third is renamed to "Run 3", so
        // both ways of finishing are covered.
        person->entry = round == 2 ? std::optional<QString>("Run 3") : std::nullopt;
        operations->startRecording();
        processEventsFor(500ms);
        // The first recording is open, and the second one is listed while it is still being written.
        recordings->loadRecordings();
        processEventsFor(500ms);
        const auto recording = stopRecording();
        ASSERT_TRUE(recording);
        // The search saw the file while it was still growing, so the listed size has to be updated
        // after the end.
        EXPECT_EQ(recording->size, QFileInfo(recording->path).size());
        EXPECT_TRUE(waitFor([&] { return recordings->recordingCount() == round + 1; }))
            << "its former name stays listed";
    }
    EXPECT_EQ(recordings->activeRecordingKey(), "Run 3");
    EXPECT_TRUE(application.messages().isEmpty()) << application.messages().join('\n').toStdString();
}

TEST_F(RecordingEndToEnd, DoesNotListANextRecordingThatNeverStarted) {
    changeSettings([](Application::Settings& settings) {
        // A new recording follows each second, so the next one is due soon after the pause below.
        settings.Record.RecordDurationSeconds = 1;
        settings.Record.AutoRestartRecording = true;
    });
    addVirtualCamera(1);
    operations->startRecording();
    processEventsFor(500ms);
    // With its only camera paused, the next recording gets no frames.
    operations->togglePause({1});
    // The recording's file exists but is empty, and the search finds it.
    EXPECT_TRUE(waitFor([this] {
        recordings->loadRecordings();
        return recordings->recordingCount() == 2;
    }));
    stopRecording();
    // Only the first recording has frames, so it alone stays in the list after stopping.
    EXPECT_TRUE(waitFor([this] { return recordings->recordingCount() == 1; }));
}

TEST_F(RecordingEndToEnd, AppliesTheNameEnteredByTheUserToAllFormats) {
    changeSettings([this](Application::Settings& settings) {
        settings.UseNamedRecordings = true;
        // The argument true asks for one file per image. Without it, a camera's images share one
        // file, which explains the different paths checked below.
        settings.Record.FileSinkSettings = {format("bitmap", true), format("tiff"), format(formatName)};
    });
    person->entry = "Run 7";
    addVirtualCamera(10);
    operations->startRecording();
    processEventsFor(500ms);
    stopRecording();
    // Recordings in the other formats aren't listed, because they can't be reviewed.
    EXPECT_THAT(recordedFolders, ElementsAre(folder.filePath("Run 7/" + formatName)));
    EXPECT_TRUE(QFile::exists(folder.filePath("Run 7/bitmap/Cam 10/Image_000001.bmp")));
    EXPECT_GT(QFileInfo(folder.filePath("Run 7/tiff/Run 7_Cam 10.tif")).size(), 0);
    EXPECT_TRUE(QFile::exists(folder.filePath("Run 7/" + formatName + "/Run 7.vl")));
    EXPECT_THAT(application.messages(), IsEmpty());

    // The name is already in use, so the next recording keeps its default name. It is opened even if its
    // drive is slow.
    std::optional<UnresponsiveDrive> drive;
    // Declared after the drive and thus destroyed before it, the listener ends the connection and
    // the timer while the drive they refer to still exists.
    const QObject listener;
    QObject::connect(recordings, &RecordingsManager::sigRecordingAdded, &listener, [&] {
        drive.emplace(folder.path().toStdString());
        // The drive answers again after 300 ms, but only if the main thread keeps handling events
        // meanwhile.
        QTimer::singleShot(300, &listener, [&] { drive.reset(); });
    });
    operations->startRecording();
    processEventsFor(500ms);
    const auto recording = stopRecording();
    ASSERT_TRUE(recording);
    EXPECT_TRUE(recording->cameraData);
}

TEST_F(RecordingEndToEnd, WaitsForCalibrationFilesWithoutBlockingTheMainThread) {
    changeSettings([this](Application::Settings& settings) {
        settings.Record.FileSinkSettings = {format("tiff"), format(formatName)};
        // Only the TIFF output applies the camera's conversion, which needs the calibration file.
        settings.Record.FileSinkSettings.front().applyConversion = true;
        settings.Record.RecordDurationSeconds = 1;
        settings.Record.AutoRestartRecording = true;
    });
    // The calibration file has a folder of its own, so the slow drive doesn't affect the folder
    // with the recordings.
    const QTemporaryDir slow;
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // its drive stops answering.
    std::ofstream(slow.filePath("weights.csv").toStdString()) << "1";
    Common::Conversion::Step step("spectralsplit");
    step.settings["Pre Processing Method"] = Bastra::String("Calibration File");
    step.settings["Calibration File"] = Bastra::String(slow.filePath("weights.csv").toStdString());
    Common::Conversion::Sequence steps;
    steps.push_back(step);
    addVirtualCamera(10);
    application->cameraManager()->camera(10)->setConversion(steps);

    // The timer below adds a turn each 100 ms as long as the main thread handles events, so the
    // turns show whether it was blocked.
    int turns = 0, saved = 0;
    QTimer events;
    QObject::connect(&events, &QTimer::timeout, &events, [&] { ++turns; });
    events.start(100ms);
    QObject::connect(operations, &OperationManager::sigRecordingSaved, &events, [&] { ++saved; });
    std::optional<UnresponsiveDrive> drive(slow.path().toStdString());
    // This timer needs the main thread's event loop. If starting a recording blocked that thread,
    // the drive would never be released.
    QTimer::singleShot(4s, &events, [&] { drive.reset(); }); // the drive was asleep
    operations->startRecording();
    EXPECT_TRUE(operations->isRecording(10));
    // Four seconds allow about 40 turns, so more than 25 means that events were handled during
    // most of the wait.
    EXPECT_GT(turns, 25);

    // The drive fails again while recordings restart each second. Three seconds allow about 30
    // turns, of which more than 15 are required.
    drive.emplace(slow.path().toStdString());
    turns = 0;
    processEventsFor(3s);
    EXPECT_GT(turns, 15);
    drive.reset();
    // The count is captured when the wait begins, so a recording saved earlier doesn't satisfy it.
    EXPECT_TRUE(waitFor([&, before = saved] { return saved > before; }));

    stopRecording();
    const QTemporaryDir exports;
    drive.emplace(slow.path().toStdString());
    QTimer::singleShot(4s, &events, [&] { drive.reset(); });
    carryOut(exportTo("tiff", exports.path()));
    // The timer has emptied the optional, so the export did last until the drive answered.
    EXPECT_FALSE(drive);
    EXPECT_THAT(application.messages(), IsEmpty());
}
