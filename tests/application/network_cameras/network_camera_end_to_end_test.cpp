/*
 * Runs the whole program against a simulated network camera and checks what reaches the camera
 * window, the message log and the recorded files. The fixture starts the camera server, stores
 * settings that record into a temporary folder both in the native format and as TIFF, and collects
 * logged messages. A test then adds the camera, counts pictures through the window's signal and
 * uses these counts instead of fixed delays to decide when to start or stop recording. Each
 * picture carries a number, so lost, repeated or wrongly decoded frames show up as wrong numbers.
 * Recordings are checked after recording has ended, either from the TIFF files or through the
 * review camera.
 */
#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/configuration_file.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/shell/right_pane.h"
#include "application/widgets/process_events_for.h"
#include "interfaces/compressed_frame.h"
#include "tests/application/shell/running_program.h"
#include "tests/clip_image.h"
#include "tests/network_camera.h"
#include "tests/network_camera_settings.h"
#include "tests/print_qt.h"
#include "tests/read_tiff.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QDirIterator>
#include <QTemporaryDir>

using namespace Ostrel;
using namespace testing;

namespace {

/// The program with one camera, whose pictures show their numbers. Except for key frames, each frame can only
/// be decoded after the previous ones.
class NetworkCameraEndToEnd : public Test {
protected:
    // The key frame interval is counted in frames. At 50 frames per second, the default of 1000
    // puts 20 seconds between key frames, so most tests run with nothing but the first one.
    explicit NetworkCameraEndToEnd(int keyFrames = 1000, const char* encoder = "")
        : server({"--pattern", "0", "--rate", "50", "--size", "320x240", "--gop", QString::number(keyFrames),
                  "--encoder", encoder}) {
        Application::Settings settings = theApplication->settings();
        settings.Record.MemoryLimit = 100; // other programs may use a lot of memory
        settings.Record.FileSinkSettings = {{nativeFormat, folder.path()}};
        settings.Record.FileSinkSettings += {"tiff", folder.path(), 0, false, true};
        theApplication->setSettings(settings);
        // Connected after the settings are applied, so messages from applying them aren't
        // collected. Tests that expect an empty list depend on this list holding just what
        // happened later.
        QObject::connect(theApplication.get(), &Application::sigMessageLogged,
                         [this](Application::Status, const QString& text) { messages += text; });
    }

    // `change` runs on the finished default settings before the camera is added, so it may adjust
    // single values or replace the settings completely.
    CameraKey addCamera(const std::function<void(Camera::Settings&)>& change = [](Camera::Settings&) {}) {
        Camera::Settings settings = networkCameraSettings("Gate", server.url());
        change(settings);
        return program.cameras().addCamera(settings);
    }
    CameraWindow& window(CameraKey key) {
        return *program.control().rightPane()->videoArea()->cameraWindow(key);
    }
    // Returns -1 for a missing picture. The tests also treat a negative number from a picture as
    // unreadable, so one check for `>= 0` covers both cases.
    static int numberOf(const Common::FrameHandle& picture) { return picture ? clipNumber(*picture) : -1; }

    // The order of these members matters. The constructor passes arguments to `server`, and
    // `operations` is a reference obtained through `theApplication`, so `program` has to be
    // constructed before it.
    const QString nativeFormat = ExportFilterManager::nativeFormatName();
    const TestNetworkCamera server;
    const QTemporaryDir folder;
    RunningProgram program;
    OperationManager& operations = *theApplication->operationManager();
    QStringList messages;
};

TEST_F(NetworkCameraEndToEnd, ShowsOnlyFullyDecodedFrames) {
    const CameraKey key = addCamera([](Camera::Settings& settings) {
        // Both settings ask for fewer pictures. Leaving out frames before decoding would break the
        // ones that depend on them, so the frame skip has to be ignored with a single message, and
        // every picture that is still shown must be readable.
        settings.MaxDisplayFrameRate = 10;
        settings.FrameSkip = 3;
    });
    std::vector<int> shown;
    QObject::connect(
        &window(key), &CameraWindow::sigFrameReceived,
        [&](CameraKey, const Common::FrameHandle& picture) { shown.push_back(numberOf(picture)); });
    ASSERT_TRUE(waitFor([&] { return shown.size() >= 20; }));
    EXPECT_EQ(messages.filter("\"Frame skip\" is ignored").size(), 1) << messages.join('\n').toStdString();

    // While the window is minimized, no pictures are shown. When it is restored, it must not wait for the
    // next key frame.
    program.control().showMinimized();
    // Pictures that were already on their way may still arrive after minimizing. They get 200 ms
    // before the count is taken, and then the count must stand still for 500 ms.
    processEventsFor(200);
    const std::size_t before = shown.size();
    processEventsFor(500);
    EXPECT_EQ(shown.size(), before);
    program.control().showNormal();
    // The limit of 8 seconds is what proves the point. The next key frame comes 20 seconds after
    // the first, and only a few seconds have normally passed here, so a window that waited for it
    // would time out.
    ASSERT_TRUE(QTest::qWaitFor([&] { return shown.size() >= before + 10; }, 8000));

    EXPECT_THAT(shown, Each(Ge(0)));
}

TEST_F(NetworkCameraEndToEnd, RecordsFromTheLastKeyFrameWithoutPausingDisplay) {
    const CameraKey key = addCamera();
    std::vector<int> shown;
    QObject::connect(
        &window(key), &CameraWindow::sigFrameReceived,
        [&](CameraKey, const Common::FrameHandle& picture) { shown.push_back(numberOf(picture)); });
    // With 70 pictures shown, the first key frame is well in the past when recording starts. A
    // recording that begins with the current frame can then be told from one that goes back to the
    // key frame.
    ASSERT_TRUE(waitFor([&] { return shown.size() >= 70; }));
    // When the second recording starts, the first key frame is still the latest one.
    for (int recording = 0; recording < 2; ++recording) {
        operations.startRecording();
        // `before` is evaluated once, when the lambda is created, so the wait ends 20 pictures
        // after the recording was started.
        ASSERT_TRUE(waitFor([&, before = shown.size()] { return shown.size() >= before + 20; }));
        operations.stop(false);
        // Stopping isn't finished when `stop` returns. The next recording, or the review below,
        // must not begin until the operation has really ended.
        ASSERT_TRUE(waitFor([&] { return !operations.isRecording(0); }));
    }
    // A slow machine skips some pictures.
    for (std::size_t i = 1; i < shown.size(); ++i)
        EXPECT_LT((shown[i] - shown[i - 1] + TestClip::pictureCount) % TestClip::pictureCount, 100) << i;

    theApplication->setPerspective(Application::ReviewPerspective, false);
    const CameraHandle recorded = program.cameras().reviewCamera(1);
    ASSERT_TRUE(recorded);
    // The second recording starts after at least 90 shown pictures and runs for 20 more. Going
    // back to the first key frame gives about 110 frames, while starting at the current one would
    // give about 20. The limit of 105 leaves a little room.
    EXPECT_GE(recorded->description().frameCount, 105u);
    EXPECT_TRUE(CompressedFrame::read(*recorded->readFrame(0, true))->isKeyFrame);
}

TEST_F(NetworkCameraEndToEnd, ReportsAMissingDecodingStepOnce) {
    // Without a conversion, nothing turns the compressed frames into pictures. The message has to
    // name the step to add, and must not be repeated for each frame.
    addCamera([](Camera::Settings& settings) { settings.Conversion.clear(); });
    const auto messageCount = [this] { return messages.filter("\"h264cvt\"").size(); };
    ASSERT_TRUE(waitFor([&] { return messageCount() > 0; }));
    // About 25 more frames arrive in this time, so a message logged for each frame would be
    // noticed.
    processEventsFor(500);
    EXPECT_EQ(messageCount(), 1) << messages.join('\n').toStdString();
    EXPECT_EQ(messages.size(), 1) << messages.join('\n').toStdString();
}

TEST_F(NetworkCameraEndToEnd, RejectsCompressingFramesThatAreAlreadyCompressed) {
    // The camera's frames are compressed already, so a compression module can't work on them. The
    // message has to tell the user which choice to make instead.
    addCamera([](Camera::Settings& settings) { settings.CompressionFilterModule = "waveletcodec.dll"; });
    EXPECT_TRUE(waitFor([&] { return !messages.filter("Choose \"ccdata\"").isEmpty(); }));
}

TEST_F(NetworkCameraEndToEnd, ReportsAWrongPasswordOnce) {
    // This is a second server, which demands a password. The fixture's own server keeps running
    // but isn't used, because the camera's settings are replaced completely.
    const TestNetworkCamera guarded({"--password", "pw 1"});
    addCamera([&](Camera::Settings& settings) {
        settings = networkCameraSettings("Guarded", guarded.url("viewer"));
    });
    const auto messageCount = [this] { return messages.filter("wrong user name or password").size(); };
    ASSERT_TRUE(waitFor([&] { return messageCount() > 0; }));
    // Leaves time for another attempt to connect, which must not log the same message again.
    processEventsFor(500);
    EXPECT_EQ(messageCount(), 1) << messages.join('\n').toStdString();
}

TEST_F(NetworkCameraEndToEnd, RemovesPasswordsFromOlderSettings) {
    const TestNetworkCamera guarded({"--password", "open/sesame"});
    const QByteArray url = guarded.url("viewer:open/sesame");
    const CameraKey key = addCamera([&](Camera::Settings& settings) {
        // The new settings have to be assigned first, since they replace both copies of the
        // configuration that are overwritten next.
        settings = networkCameraSettings("Guarded", guarded.url("viewer"));
        // The URL is stored in two places, and the password is put into both. The extra byte
        // copies the terminating null of the QByteArray, so nothing of the previous URL is left
        // attached to the new one.
        for (std::uint8_t* const config :
             {settings.DriverSettings.data(), settings.DeviceInfo.hostConfigCopy})
            std::memcpy(config + offsetof(IpCameraConfig, url), url.constData(), std::size_t(url.size()) + 1);
    });
    const auto hasPassword = [&] {
        const Camera::Settings settings = program.cameras().camera(key)->settings();
        // The settings are searched as raw bytes with an explicit length, because a search that
        // stopped at the first null byte would miss later fields. Looking for the part after the
        // slash also finds the password if the slash is escaped.
        const std::string_view whole(reinterpret_cast<const char*>(&settings.DeviceInfo),
                                     sizeof settings.DeviceInfo);
        const std::string_view own(reinterpret_cast<const char*>(settings.DriverSettings.data()),
                                   settings.DriverSettings.size());
        return whole.find("sesame") != whole.npos || own.find("sesame") != own.npos;
    };
    EXPECT_TRUE(waitFor([&] { return !hasPassword(); }));
    EXPECT_THAT(messages, IsEmpty());
    // The file is written in the background, so its permissions mean nothing before this returns.
    // Neither the group nor other users may read it.
    ConfigurationFile::waitUntilStored();
    EXPECT_FALSE(QFile(Application::configurationFilePath()).permissions() &
                 (QFile::ReadGroup | QFile::ReadOther));
}

class EncodedCamera : public NetworkCameraEndToEnd, public WithParamInterface<std::pair<int, const char*>> {
protected:
    // GoogleTest sets the parameter before it constructs the test, so it can already be used here
    // to start the server.
    EncodedCamera() : NetworkCameraEndToEnd(GetParam().first, GetParam().second) {}
};
/// Some encoders send only one key frame, others send pictures before they have to be shown, or refresh the
/// picture bit by bit.
INSTANTIATE_TEST_SUITE_P(Encoder, EncodedCamera,
                         Values(std::pair(1000, ""),
                                std::pair(30, "bframes=2 b-adapt=false ! video/x-h264,profile=main"),
                                std::pair(30, "intra-refresh=true")));

TEST_P(EncodedCamera, RecordsDecodedFramesInOrderWithoutGaps) {
    Application::Settings settings = theApplication->settings();
    // Each recording ends after a second and the next one follows by itself. The 100 pictures
    // between start and stop take about two seconds, which gives at least one such change.
    settings.Record.RecordDurationSeconds = 1;
    settings.Record.AutoRestartRecording = true;
    theApplication->setSettings(settings);
    const CameraKey key = addCamera();
    int shown = 0;
    QObject::connect(&window(key), &CameraWindow::sigFrameReceived, [&] { ++shown; });
    ASSERT_TRUE(waitFor([&] { return shown > 70; }));
    operations.startRecording();
    ASSERT_TRUE(waitFor([&] { return shown > 170; }));
    operations.stop(false);
    ASSERT_TRUE(waitFor([&] { return !operations.isRecording(0); }));
    EXPECT_THAT(messages, IsEmpty());

    QStringList files;
    for (QDirIterator found(folder.path(), {"*.tif"}, QDir::Files, QDirIterator::Subdirectories);
         found.hasNext();)
        files += found.next();
    // The iterator returns files in no particular order. The check below relies on paths that sort
    // in the order of recording, across the folders of successive recordings too.
    files.sort();
    EXPECT_GE(files.size(), 90);
    EXPECT_GE(QDir(folder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 2)
        << "one goes on where the other ends";
    int last = -1;
    for (const QString& file : qAsConst(files)) {
        const QImage picture = readTiff(file);
        ASSERT_EQ(picture.size(), QSize(320, 240)) << file;
        const int number = clipNumber(picture);
        ASSERT_GE(number, 0) << file;
        // The first file may have any number, since recording starts somewhere in the clip. After
        // that, each number is one higher than the last, and 0 follows `pictureCount - 1`.
        ASSERT_TRUE(last < 0 || number == (last + 1) % TestClip::pictureCount) << file;
        last = number;
    }
}

class RecordedNetworkCamera : public NetworkCameraEndToEnd {
protected:
    RecordedNetworkCamera() : NetworkCameraEndToEnd(50) {}

    // Makes a recording with a pause in the middle and opens it for review. A fatal failure in
    // here keeps the test itself from running.
    void SetUp() override {
        const CameraKey live = addCamera();
        struct Counter : NotifyCameraFrame {
            bool notifyFrame(CameraFrame::Handle) override { return ++frames; }
            // Atomic, so that frames may be counted on another thread while the test waits for the
            // number.
            std::atomic<int> frames = 0;
        } received;
        operations.startRecording();
        operations.addFrameListener(live, &received);
        ASSERT_TRUE(waitFor([&] { return received.frames >= 135; }));
        const int beforePause = received.frames;
        operations.togglePause({live});
        processEventsFor(600);
        operations.togglePause({live});
        // Subtracts the frames that were counted during the pause. For example, 135 frames before
        // and 165 after it give -30, and a final count of 270 then makes 240.
        recordedFrames = beforePause - received.frames;
        ASSERT_TRUE(waitFor([&] { return received.frames >= 270; }));
        operations.removeFrameListener(live, &received);
        recordedFrames += received.frames;
        operations.stop(false);
        ASSERT_TRUE(waitFor([&] { return !operations.isRecording(0); }));
        theApplication->setPerspective(Application::ReviewPerspective, false);
        camera = program.cameras().reviewCamera(1);

        for (std::uint64_t number = 0; number < camera->description().frameCount; ++number) {
            const Common::FrameHandle frame = camera->readFrame(number, true);
            const auto record = CompressedFrame::read(*frame);
            ASSERT_TRUE(record);
            // A frame can be decoded if it is a key frame or directly follows the previous one.
            // `counters` is empty for the first frame, which therefore has to be a key frame.
            const bool isNext = !counters.empty() && int(record->counter) == counters.back() + 1;
            ASSERT_TRUE(record->isKeyFrame || isNext) << number << " can't be shown";
            counters.push_back(int(record->counter));
        }
    }
    /// Returns true if `number` is the right picture for a recorded frame. The camera's numbers continue from
    /// one acquisition to the next.
    bool isPicture(std::uint64_t frame, int number) {
        // The remainder of a negative number is negative in C++, so a multiple of the clip's
        // length is added first. Picture 7 for counter 5 gives a distance of 2, and counter 6 must
        // then show picture 8.
        const int distance =
            (number - counters.at(frame) + 3 * TestClip::pictureCount) % TestClip::pictureCount;
        // The first call accepts any distance and stores it, and later calls must find the same
        // one. The assignment runs only if both checks have passed.
        return number >= 0 && distance == firstNumber.value_or(distance) && (firstNumber = distance, true);
    }
    void click(const QString& text) {
        for (QAction* action : window(1).findChildren<QAction*>())
            if (action->text() == text)
                action->trigger();
    }

    CameraHandle camera;
    /// Number of frames that the camera delivered during the recording, except during the pause.
    int recordedFrames = 0;
    /// The camera's frame counter for each recorded frame. There is a gap where the recording was paused.
    std::vector<int> counters;
    // The distance between picture number and frame counter, empty until `isPicture` has accepted
    // its first picture.
    std::optional<int> firstNumber;
};

TEST_F(RecordedNetworkCamera, StepsBackFrameByFrame) {
    const CameraView& view = window(1).view();
    click("Last frame");
    // Visits the frames from the last one down to 0. The condition compares before it decrements,
    // so the unsigned number is never used after wrapping around.
    for (std::uint64_t number = counters.size(); number-- > 0; click("Previous frame")) {
        ASSERT_TRUE(waitFor([&] {
            return view.currentFrame() && view.currentFrame()->getFrameNumber() == number;
        })) << number;
        ASSERT_TRUE(isPicture(number, numberOf(view.currentFrame()))) << number;
    }

    // The user steps faster than the pictures are decoded.
    click("Last frame");
    for (int step = 0; step < 10; ++step)
        click("Previous frame");
    // The last frame is `size - 1`, and ten steps back lead to `size - 11`. No step may be lost,
    // even though the pictures in between needn't be shown.
    EXPECT_TRUE(waitFor([&] { return view.currentFrame()->getFrameNumber() == counters.size() - 11; }));

    operations.startReview(true);
    ASSERT_TRUE(waitFor([&] { return !operations.isReviewing(0); }));
    EXPECT_EQ(view.currentFrame()->getFrameNumber(), counters.size() - 1);
}

TEST_F(RecordedNetworkCamera, ResumesOtherFormatsAfterAPauseWithoutAKeyFrame) {
    QDirIterator files(folder.path(), {"*.tif"}, QDir::Files, QDirIterator::Subdirectories);
    std::map<QString, int> numbers;
    while (files.hasNext()) {
        const QImage picture = readTiff(files.next());
        ASSERT_EQ(picture.size(), QSize(320, 240));
        // The map sorts by file name, which has to match the order of recording for the comparison
        // of neighbours below.
        numbers[files.fileName()] = clipNumber(picture);
    }
    int gaps = 0;
    for (auto number = numbers.begin(); number != numbers.end(); ++number) {
        ASSERT_GE(number->second, 0) << number->first.toStdString();
        if (number != numbers.begin())
            gaps += number->second != (std::prev(number)->second + 1) % TestClip::pictureCount;
    }
    // The pause is the one place where numbers may jump. No gap would mean that the pause had no
    // effect, and a second one that frames were lost.
    EXPECT_EQ(gaps, 1);
    // After the pause, these formats don't wait for a key frame. The native format also stores the frames
    // since the last key frame.
    EXPECT_GE(int(numbers.size()) + 2, recordedFrames);
    EXPECT_LE(numbers.size(), counters.size() + 1);

    EXPECT_THAT(camera->recordedDataType(true)->toString().c_str(), HasSubstr("320x240"));
    // The picture size has to be known even when no conversion is set for the export.
    camera->setExportConversion({});
    EXPECT_THAT(camera->recordedDataType(true)->toString().c_str(), HasSubstr("320x240"));
}

TEST_F(RecordedNetworkCamera, StartsNativeExportsAtAKeyFrame) {
    const QTemporaryDir exports;
    const auto request = boost::make_shared<ExportSettings>();
    request->format = nativeFormat;
    request->filter = boost::make_shared<ExportFilterWrapper>(
        nativeFormat, theApplication->exportFilterManager()->modulePath(nativeFormat), theApplication.get(),
        Operation::Export);
    request->folder = exports.path();
    request->cameras = {1};
    // Key frames are 50 frames apart, so frame 70 can't be decoded without those from frame 50 on.
    // The export has to begin there, and 50 to 130 inclusive makes the 81 frames expected below.
    ASSERT_TRUE(camera->frameTime(70, &request->startTime));
    ASSERT_TRUE(camera->frameTime(130, &request->stopTime));
    operations.startExport(request);
    ASSERT_TRUE(waitFor([&] { return !operations.isExporting(0); }));
    ASSERT_FALSE(operations.exportFailed());

    ASSERT_TRUE(
        request->filter->openForReading(QDir(exports.path()).entryInfoList(QDir::Files)[0].filePath()));
    EXPECT_EQ(request->filter->cameraData()->front()->frameCount, 81u);
    const Common::FrameHandle first = request->filter->readFrame(0, 0);
    EXPECT_TRUE(CompressedFrame::read(*first)->isKeyFrame);
    EXPECT_EQ(first->getTimestamp(), camera->readFrame(50, false)->getTimestamp());
}

} // namespace
