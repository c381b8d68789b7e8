/*
 * Drives the operation manager through starting, pausing, restarting and ending recordings, with
 * scripted cameras and a scripted export filter in place of hardware and real formats. A test
 * typically changes the settings, scripts a failure or a delay through `driver(key)` or
 * `fakeExportFilter`, starts a recording, waits until enough frames have arrived, stops and calls
 * `waitForEnd()`. It then compares the recorded frame values, the reported folders and the
 * messages with what it expects. Cameras and writers run while the test does, so results are
 * polled with `waitFor`, and final counts are read after the end. Handlers in `onCall` can run
 * during a recording, so what they share with the test is often atomic.
 */
#include "application/engine/configuration_file.h"
#include "application/engine/recording/destination_check.h"
#include "application/engine/status_messages.h"
#include "common/system/raise.h"
#include "interfaces/compressed_frame.h"
#include "tests/application/engine/operations_test.h"
#include "tests/raised_text.h"
#include "tests/unresponsive_mount.h"

#include <QDir>
#include <QDirIterator>
#include <QFileInfo>
#include <QSet>
#include <QThread>

#include <atomic>

using namespace Ostrel;
using namespace testing;

namespace {

// Every test starts with cameras 3 and 5. `recorded(i)` counts in the order of the recorded
// cameras, not by key: here `recorded(0)` belongs to camera 3 and `recorded(1)` to camera 5, and a
// third recorded camera 7 becomes `recorded(2)`.
class RecordingControl : public OperationsTest {
protected:
    void SetUp() override {
        OperationsTest::SetUp();
        fakeExportFilter.makesFiles = true;
        addCamera(3);
        addCamera(5);
    }
    /// Starts a recording, and waits until the first camera has delivered `frames` frames, whether they are
    /// written or not.
    void startRecording(std::size_t frames) {
        // The frames are counted at the display of camera 3, so this camera has to be shown before
        // the recording starts.
        displays->show({3});
        operations->startRecording();
        // Ignore frames from before the recording, and the one that was being delivered when it started.
        const std::size_t before = displays->displays[3].waitForFrames(0).size();
        // If the display had 7 frames after the start and `frames` is 30, this waits for 7 + 1 +
        // 30 = 38. Since delivered frames are counted rather than written ones, a slow writer can
        // still have a backlog when this returns, which the tests of aborting and closing rely on.
        displays->displays[3].waitForFrames(before + 1 + frames);
    }
    void changeRecordSettings(const std::function<void(Application::RecordSettings&)>& change) {
        changeSettings([&](Application::Settings& settings) { change(settings.Record); });
    }
    // Waits for `count` more frames of the first recorded camera. It counts from what is already
    // recorded, so a test can call it repeatedly, also across a restart. A timeout fails the test
    // but doesn't end it.
    void recordFrames(std::size_t count) {
        const std::size_t before = recorded(0).size();
        EXPECT_TRUE(waitFor([&] { return recorded(0).size() >= before + count; }));
    }
    /// Makes writing slow from now on.
    static void writeSlowly() {
        // Replaces an earlier `onCall` handler. At 10 ms per frame, 600 frames written one after
        // another take at least 6 s, so a backlog remains when the recording is stopped. The
        // longer sleep also delays the end of a format, after its last frame.
        fakeExportFilter.onCall = [](const std::string& call) {
            if (call.rfind("writeFrame", 0) == 0)
                QThread::msleep(10);
            else if (call.rfind("clearInstances", 0) == 0)
                QThread::msleep(500);
        };
    }
    // Key 0 asks whether anything is being recorded, whichever camera it is. `stop(false)` can
    // return while frames are still being written, so tests call this before they read final
    // counts or folders.
    bool waitForEnd() {
        return waitFor([this] { return !operations->isRecording(0); });
    }
    /// Returns the folder of a recording, which contains the folders of its formats.
    QString recordingFolder(int i) const { return QFileInfo(recordedFolders.at(i)).path(); }
};

// Finds lost, repeated and swapped frames: 4, 5, 7 fails at 7, and 4, 4 fails at the second 4. An
// empty or single-element list passes, so a test that depends on frames being there must check
// their number separately.
void expectConsecutive(const std::vector<std::uint32_t>& words) {
    for (std::size_t i = 1; i < words.size(); ++i)
        EXPECT_EQ(words[i], words[i - 1] + 1);
}

} // namespace

TEST_F(RecordingControl, RecordsTheSelectedCameras) {
    // This camera is shown but not selected, so it must stay live without being recorded.
    addCamera(7, false);
    // Camera 3 is selected but not shown. It is therefore idle until the recording needs it, which
    // is why its live operation appears in the expected changes below.
    displays->show({5, 7});
    EXPECT_FALSE(operations->isAcquiring(3));

    operationChanges.clear();
    operations->startRecording();
    EXPECT_TRUE(operations->isRecording(3) && operations->isRecording(5) && !operations->isRecording(7));
    EXPECT_EQ(raisedText([&] { operations->startRecording(); }), "Ostrel is already recording");
    EXPECT_FALSE(operations->canClose(false));
    EXPECT_TRUE(waitFor([&] { return recorded(0).size() > 20 && recorded(1).size() > 20; }));
    EXPECT_TRUE(waitFor([&] { return displays->displays[5].recordedFrames > 20; }));
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());

    // Camera 3 has to go live before it can be recorded and stops being live at the very end,
    // because nothing shows it. Camera 5 was live before and stays so, and thus has no live
    // entries. The stop is announced once, with key 0, before the cameras' recordings end.
    EXPECT_THAT(operationChanges, ElementsAre(OperationChange{Operation::Live, 3, true},
                                              OperationChange{Operation::Record, 3, true},
                                              OperationChange{Operation::Record, 5, true},
                                              OperationChange{Operation::StoppingRecord, 0, false},
                                              OperationChange{Operation::Record, 3, false},
                                              OperationChange{Operation::Record, 5, false},
                                              OperationChange{Operation::Live, 3, false}));
    EXPECT_EQ(recordedFolders.size(), 1);
    // The display's count and the written frames can differ while frames are waiting to be
    // written, so they are compared after the end.
    EXPECT_EQ(displays->displays[5].recordedFrames, recorded(1).size());
    expectConsecutive(recorded(0));
    expectConsecutive(recorded(1));
}

TEST_F(RecordingControl, RecordsNothingUntilLiveCamerasDeliverEveryFrame) {
    displays->show({5});
    std::optional<std::size_t> early;
    // The handler runs inside `startRecording()` and holds it up while camera 5, which is already
    // live, delivers 20 more frames. If the start let frames through too early, some of these
    // would be in the recording. The check of `early` keeps the first measurement, since a later
    // signal for the other camera would repeat it.
    QObject::connect(operations, &OperationManager::sigStartOperation, [&](Operation operation, CameraKey) {
        if (operation != Operation::Record || early)
            return;
        auto& shown = displays->displays[5];
        shown.waitForFrames(shown.waitForFrames(0).size() + 20);
        early = recorded(1).size();
    });
    operations->startRecording();
    // An empty optional doesn't equal 0, so this also fails if the signal never came.
    EXPECT_EQ(early, 0u);
}

TEST_F(RecordingControl, RecordsNoFramesOfAPausedCamera) {
    operations->startRecording();
    recordFrames(20);
    // No camera has key 4. An unknown key among the given ones must not keep camera 3 from being
    // paused.
    operations->togglePause({3, 4});
    CameraManager& cameras = *application->cameraManager();
    EXPECT_TRUE(cameras.camera(3)->state().isPaused());
    EXPECT_FALSE(cameras.camera(5)->state().isPaused());
    // Camera 5 has to go on while camera 3 is paused. These 50 frames also make the pause long
    // enough to leave a clear gap in camera 3's values.
    EXPECT_TRUE(waitFor([&, now = recorded(1).size()] { return recorded(1).size() > now + 50; }));
    operations->togglePause({3});
    EXPECT_FALSE(cameras.camera(3)->state().isPaused());
    recordFrames(20);
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());

    expectConsecutive(recorded(1));
    const std::vector<std::uint32_t> words = recorded(0);
    // A gap is the distance between neighbouring values that don't follow each other: 40, 95, 96
    // gives a single gap of 55. No gap would mean that frames were recorded during the pause, and
    // a second one that frames were lost outside of it.
    std::vector<std::uint32_t> gaps;
    for (std::size_t i = 1; i < words.size(); ++i)
        if (words[i] != words[i - 1] + 1)
            gaps.push_back(words[i] - words[i - 1]);
    EXPECT_THAT(gaps, SizeIs(1));
}

TEST_F(RecordingControl, RestartsRecordedCamerasIfTheirDriversRequireIt) {
    addCamera(7, false);
    // Together with camera 5, this covers three cases: recorded with this flag (3), recorded
    // without it (5), and live with it but not recorded (7).
    for (const CameraKey key : {3, 7})
        driver(key).flags = 1;
    displays->show({3, 5, 7});
    operations->startRecording();
    EXPECT_THAT(driver(3).calls, Contains("sdPrepareRecord"));
    EXPECT_THAT(driver(5).calls, Not(Contains("sdPrepareRecord")));
    // The single call comes from showing the camera. A second one would mean that the recording
    // had interrupted a camera that isn't part of it.
    EXPECT_EQ(std::count(driver(7).calls.begin(), driver(7).calls.end(), "sdPrepareRecord live"), 1)
        << "it isn't recorded";
    EXPECT_TRUE(operations->isAcquiring(7));
}

TEST_F(RecordingControl, KeepsLiveCamerasRunningIfNoFormatCanRecord) {
    addCamera(7, false);
    // With this flag, starting a recording can involve restarting a camera. The start fails here
    // because no format can be created, and the live picture of camera 7 must not suffer from it.
    driver(7).flags = 1;
    displays->show({5, 7});
    fakeExportFilter.results["createInstances"] = 0;
    operations->startRecording();
    EXPECT_FALSE(operations->isRecording(0));
    EXPECT_TRUE(operations->isAcquiring(7));
}

TEST_F(RecordingControl, ContinuesAfterACamerasAcquisitionRestarts) {
    operations->startRecording();
    recordFrames(10);
    // Releasing the returned object at once lets the acquisition continue immediately. The camera
    // must then be armed for recording again, not just for live pictures, or the running recording
    // would lose it.
    operations->suspendAcquisition({3}).reset();
    recordFrames(10);
    EXPECT_THAT(driver(3).calls, Not(Contains("sdPrepareRecord live")));
}

TEST_F(RecordingControl, WritesAllFramesBeforeTheApplicationCloses) {
    writeSlowly();
    startRecording(200);
    // The writer is slowed down, so many of the 200 frames are still waiting here. The checks that
    // follow don't poll, so `close()` itself has to write the frames and report the progress
    // before it returns.
    application->close();
    EXPECT_EQ(recordedFolders.size(), 1);
    EXPECT_GE(recorded(0).size(), 200u);
    EXPECT_THAT(person->progress.toStdString(),
                AllOf(HasSubstr("for 2 cameras."), HasSubstr("All frames are written.")));
    operations = nullptr;
}

TEST_F(RecordingControl, LetsTheUserAbortWritingTheRemainingFrames) {
    writeSlowly();
    person->aborts = true;
    // The second pass shows that an aborted recording leaves nothing behind that would prevent the
    // next one. An aborted recording still counts as saved, so the number of folders grows by one
    // per pass.
    for (const int recordings : {1, 2}) {
        // Without this, the frames of the first pass would count towards the limit of the second.
        fakeExportFilter.frames.clear();
        startRecording(600);
        operations->stop(false);
        EXPECT_TRUE(operations->isRecording(0));
        EXPECT_TRUE(waitForEnd());
        // The camera had delivered at least 600 frames before the stop, so a smaller number proves
        // that the rest was dropped.
        EXPECT_LT(recorded(0).size(), 600u);
        EXPECT_EQ(recordedFolders.size(), recordings);
    }
}

TEST_F(RecordingControl, StopsAndReportsTheReasonAfterAWriteError) {
    for (const bool isDriveUnavailable : {false, true}) {
        // Each pass installs a new handler whose counter starts at 0. The first 10 writes succeed
        // and the 11th fails, so the recording has content when it breaks off.
        fakeExportFilter.onCall = [frames = 0](const std::string& call) mutable {
            if (call.rfind("writeFrame", 0) == 0 && ++frames > 10)
                Common::raiseUnlogged("Drive is full.");
        };
        if (isDriveUnavailable)
            fakeExportFilter.results["clearInstances"] = 0;
        // Closes the recording that the first pass left open. Otherwise its key would still be
        // active at the end of the second pass, in which no recording is expected to be opened.
        recordings->closeActiveRecording();
        operations->startRecording();
        EXPECT_TRUE(waitForEnd());
        // The user sees the original error, but not the ones that follow from it.
        EXPECT_EQ(application.messages().size(), 1 + isDriveUnavailable);
        EXPECT_THAT(application.messages().back().toStdString(), HasSubstr("Drive is full."));
        EXPECT_EQ(recordedFolders.size(), 1 + isDriveUnavailable);
        EXPECT_EQ(recordings->activeRecordingKey().isEmpty(), isDriveUnavailable);
    }
}

TEST_F(RecordingControl, SkipsOnlyTheFormatWhoseConversionFails) {
    // Adds a second format that differs in its folder and in applying the cameras' conversion. The
    // filter set for camera 5 below raises an error, so this format fails while the one without
    // conversion can record.
    changeRecordSettings([&](auto& record) {
        FileSink::Settings converting = format(formatName);
        converting.destination += "/converted";
        converting.applyConversion = true;
        record.FileSinkSettings += converting;
    });
    Common::Conversion::Step step("test filter");
    step.settings["Mode"] = Bastra::String("Raise");
    Common::Conversion::Sequence steps;
    steps.push_back(step);
    application->cameraManager()->camera(5)->setConversion(steps);
    int messagesAtStart = 0;
    // Remembers how many messages there were at the latest start signal, so that `mid()` leaves
    // just those shown after it. An error reported too early would be cut off, and the check would
    // fail.
    QObject::connect(operations, &OperationManager::sigStartOperation,
                     [&] { messagesAtStart = application.messages().size(); });
    operations->startRecording();
    // Errors must be shown after the start of the recording, because it clears the status line.
    EXPECT_THAT(application.messages().mid(messagesAtStart).join('\n').toStdString(),
                AllOf(HasSubstr("Unable to start recording for format"), HasSubstr("This is on purpose.")));
    recordFrames(50);
    EXPECT_TRUE(operations->isRecording(0));
}

TEST_F(RecordingControl, KeepsAMemoryRecordingUntilTheUserClosesIt) {
    changeRecordSettings([](auto& record) { record.UseMemoryRecording = true; });
    startRecording(30);
    // A running recording stays in memory, even if this setting changes.
    changeRecordSettings([](auto& record) { record.UseMemoryRecording = false; });

    // The person refuses the question that contains this text. Closing is then refused as well,
    // but the running recording has been ended by the attempt and is open for review.
    person->declines = "close the memory recording";
    EXPECT_FALSE(operations->canClose(true));
    EXPECT_TRUE(application->isReviewPerspective());
    ASSERT_EQ(recordings->activeRecordingKey(), MEMORY_RECORDING_KEY);
    EXPECT_EQ(recordings->activeRecordingInfo()->cameraData->size(), 2u);
    // The frames exist in memory alone, so no folder may have been reported.
    EXPECT_THAT(recordedFolders, IsEmpty());
    EXPECT_THAT(person->asked.join('\n').toStdString(), HasSubstr("still recording!"));
    EXPECT_FALSE(operations->canClose(false));
    person->declines.clear();
    EXPECT_TRUE(operations->canClose(true));
    EXPECT_EQ(recordings->recordingCount(), 0);
}

TEST_F(RecordingControl, WarnsThatMemoryRecordingsAreNotCompressed) {
    changeRecordSettings([](auto& record) { record.UseMemoryRecording = true; });
    const CameraHandle camera = application->cameraManager()->camera(3);
    // The compression filter is set in both passes. What changes is whether the conversion
    // contains the step that compresses: with it no warning is expected, without it the user has
    // to be told.
    camera->setCompressionFilter("fake_codec.dll");
    for (const bool compressesItself : {true, false}) {
        Common::Conversion::Sequence conversion;
        if (compressesItself)
            conversion.push_back({"h264cvt"});
        camera->setConversion(conversion);
        // Removes the message of the previous pass, which could otherwise be mistaken for one of
        // this recording.
        application->clearStatus();
        operations->startRecording();
        EXPECT_TRUE(operations->isRecording(3));
        QString message;
        application->status(&message);
        EXPECT_EQ(message.contains("Memory recordings cannot use compression"), !compressesItself)
            << message.toStdString();
        operations->stop(true);
        EXPECT_TRUE(waitForEnd());
    }
}

TEST_F(RecordingControl, OpensAMemoryRecordingIfNoFormatCanWriteIt) {
    // The frames are collected in memory and written to two folders when the recording stops. That
    // way the writing can fail for one of them or for both while the frames still exist.
    changeRecordSettings([this](auto& record) {
        record.UseMemoryRecording = true;
        record.MemoryOnRecordStop = Application::RecordSettings::WriteToDisk;
        record.FileSinkSettings += format(formatName);
        record.FileSinkSettings.back().destination += "/other";
    });
    // "/other/" matches the paths of the second format, while "/" occurs in every path and makes
    // both fail. The order matters: messages accumulate, so the pass that expects none about
    // frames staying in memory has to come first.
    for (const std::string failingPath : {"/other/", "/"}) {
        // The text is captured by value because the handler stays installed beyond this pass of
        // the loop.
        fakeExportFilter.onCall = [failingPath](const std::string& call) {
            if (call.rfind("writeFrame", 0) == 0 && call.find(failingPath) != std::string::npos)
                Common::raiseUnlogged("It takes no such pictures.");
        };
        const bool isNowhere = failingPath == "/";
        startRecording(30);
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
        EXPECT_EQ(recordings->activeRecordingKey() == MEMORY_RECORDING_KEY, isNowhere);
        EXPECT_EQ(application->isReviewPerspective(), isNowhere);
        EXPECT_EQ(application.messages().contains("The recording's frames stay in memory."), isNowhere);
    }
}

TEST_F(RecordingControl, UsesTheEnteredNameOnlyIfItIsValid) {
    changeSettings([](auto& settings) { settings.UseNamedRecordings = true; });
    const std::string invalid = "Invalid name entered";
    // Each row has the text typed, the name expected in the folder, and whether a message is
    // expected. Empty or blank text, a dot and a letter outside ASCII are rejected: the recording
    // still starts, with a generated name and one message. A null entry stands for a cancelled
    // question, which gives a generated name without a message.
    for (const auto& [entry, name, message] :
         std::initializer_list<std::tuple<const char*, QString, bool>>{{"Run 7_b-c", "Run 7_b-c", false},
                                                                       {"", "", true},
                                                                       {" ", "", true},
                                                                       {"a.b", "", true},
                                                                       {"é", "", true},
                                                                       {nullptr, "", false}}) {
        person->entry = entry ? std::optional<QString>(entry) : std::nullopt;
        const int messages = application.messages().size();
        operations->startRecording();
        recordFrames(1);
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
        const QString folder = recordingFolder(recordedFolders.size() - 1);
        EXPECT_THAT(folder.toStdString(), HasSubstr(name.isEmpty() ? "/Recording_" : name.toStdString()));
        EXPECT_TRUE(QFileInfo::exists(folder));
        // `message` counts as 0 or 1 here. After "a.b", for example, there must be exactly one
        // message more than before.
        EXPECT_EQ(application.messages().size(), messages + message);
    }
}

TEST_F(RecordingControl, OffersToDeleteTheFilesOfAFailedStart) {
    driver(5).arms = false;
    driver(5).error = u"No link.";
    displays->show({3});
    // Live pictures must continue while the question is open.
    person->onQuestion = [this] {
        // Runs while the question is open. The reason for the failure has to be shown before the
        // user decides about the files.
        EXPECT_TRUE(operations->isAcquiring(3));
        EXPECT_THAT(application.messages(), Not(IsEmpty()));
    };
    // Simulate a format that creates its files immediately.
    fakeExportFilter.onCall = [this](const std::string& call) {
        // Puts a file into each format's folder as soon as the format is created. The failed start
        // thus leaves something behind, without which no question would be asked.
        if (call.rfind("createInstances", 0) != 0)
            return;
        for (QDirIterator formats(folder.path(), {formatName}, QDir::Dirs, QDirIterator::Subdirectories);
             formats.hasNext();)
            EXPECT_TRUE(QFile(formats.next() + "/early.fake").open(QFile::WriteOnly));
    };
    // The first pass keeps the files and the second deletes its own, so one folder is left after
    // both. A count of two would mean that the deletion failed, and none that it also removed the
    // older attempt.
    for (const bool cleansUp : {false, true}) {
        person->agrees = cleansUp;
        operations->startRecording();
        EXPECT_FALSE(operations->isRecording(0));
        // Only the folder of the first attempt is left.
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 1);
        EXPECT_EQ(application.messages().last(),
                  "Cam 5: Unable to start streaming: No link. "
                  "Recording was aborted because at least one camera could not start acquisition.");
    }
    EXPECT_THAT(recordedFolders, IsEmpty());
    // If there are no files, the user isn't asked.
    fakeExportFilter.onCall = nullptr;
    // Neither a start without files nor one in memory may ask anything or leave a folder. The one
    // that still exists is from the attempt whose files were kept.
    for (const bool isInMemory : {false, true}) {
        person->asked.clear();
        changeRecordSettings([&](auto& record) { record.UseMemoryRecording = isInMemory; });
        operations->startRecording();
        EXPECT_THAT(person->asked, IsEmpty());
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).size(), 1);
    }
}

TEST_F(RecordingControl, DeletesTheFilesOfARecordingWithoutFrames) {
    // With an hour between frames, neither camera delivers one during the test. The folder is
    // nevertheless created at the start, so the end has to remove it.
    driver(3).period = driver(5).period = std::chrono::hours(1);
    operations->startRecording();
    EXPECT_FALSE(QDir(folder.path()).isEmpty());
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    EXPECT_TRUE(QDir(folder.path()).isEmpty());
    EXPECT_THAT(recordedFolders, IsEmpty());
    EXPECT_THAT(application.messages(), ElementsAre("Nothing has been recorded."));
}

TEST_F(RecordingControl, ReportsRecordedCamerasThatSendNoFrames) {
    // The other camera delivers frames all the time.
    FakeCamera& stopping = driver(3);
    // Without a period, the camera delivers just the scripted responses and then falls silent. The
    // 600 frames below, 1 ms apart, make it a working camera before it stops sending.
    stopping.period = std::chrono::microseconds(0);
    for (std::uint32_t i = 0; i < 600; ++i)
        stopping.responses.push_back({1, i, 0, std::chrono::milliseconds(1)});
    operations->startRecording();
    EXPECT_TRUE(waitFor([this] { return recorded(0).size() == 600; }));
    EXPECT_TRUE(waitFor([this] { return !application.messages().isEmpty(); }));
    {
        // The camera's thread uses the same list, so it is changed under the lock, and the thread
        // is then woken. The new frame has the value 600, which follows the last scripted one,
        // 599.
        const std::lock_guard lock(stopping.mutex);
        stopping.responses = {{1, 600}};
        stopping.isStopped = true;
        stopping.changed.notify_all();
    }
    EXPECT_TRUE(waitFor([this] { return application.messages().size() == 2; }));
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    // 600 scripted frames and the one sent after the silence: the report must not have ended or
    // interrupted the recording.
    EXPECT_EQ(recorded(0).size(), 601u);
    EXPECT_THAT(application.messages(), ElementsAre("Camera Cam 3 is being recorded, but sends no frames.",
                                                    "Camera Cam 3 sends frames again."));
}

TEST_F(RecordingControl, DoesNotReportMissingFramesIfTheDriverExplainsThem) {
    FakeCamera& waiting = driver(3);
    waiting.period = std::chrono::hours(1);
    operations->startRecording();
    // The callback takes pointers to writable text, so the strings are variables that live during
    // the call.
    std::u16string title = u"Cam 3:", text = u"It waits.";
    waiting.callback(DeviceDriver::ShowMessage, waiting.host, Common::Log::Error, 0, 0, 0, nullptr,
                     title.data(), text.data(), 0);
    // Waits until the camera is known to be silent. Ending the test earlier would prove nothing,
    // because the report might just not have been due yet.
    EXPECT_TRUE(waitFor([] { return theApplication->cameraManager()->camera(3)->deliversNoFrames(); }));
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    EXPECT_THAT(application.messages(), ElementsAre("Cam 3: It waits."));
}

TEST_F(RecordingControl, RestartsAfterTheSetDurationUntilStopped) {
    changeRecordSettings([](auto& record) {
        record.RecordDurationSeconds = 1;
        record.AutoRestartRecording = true;
    });
    addCamera(7);
    // This camera has to be armed anew for each recording. It is paused below, which shows that a
    // restart doesn't resume it.
    driver(7).flags = 1;
    operations->startRecording();
    // Selecting other cameras doesn't affect the recording. Users do that, for example, to open a camera's
    // settings.
    displays->selected = {3};
    operations->togglePause({7});
    EXPECT_TRUE(waitFor([&] { return recordedFolders.size() == 2; }));
    EXPECT_TRUE(operations->isRecording(5));
    EXPECT_TRUE(application->cameraManager()->camera(7)->state().isPaused());
    // Taken after two recordings have ended. If a restart had resumed the camera, its count would
    // grow along with the 100 frames of the first one.
    const std::size_t paused = recorded(2).size();
    recordFrames(100);
    EXPECT_EQ(recorded(2).size(), paused);
    // This signal would tell the cameras that nothing is being recorded any more.
    EXPECT_THAT(operationChanges, Not(Contains(OperationChange{Operation::StoppingRecord, 0, false})));
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    EXPECT_EQ(QSet<QString>(recordedFolders.begin(), recordedFolders.end()).size(), 3);
    EXPECT_GE(std::ranges::count(driver(7).calls, "sdPrepareRecord"), 3) << "it is to know of each recording";
    // For a moment, two recordings are written at the same time.
    for (const int camera : {0, 1}) {
        std::vector<std::uint32_t> words = recorded(camera);
        // Overlapping recordings can write their frames interleaved, for example 10, 12, 11.
        // Sorted, they must still be consecutive: a frame lost at the restart leaves a gap, and
        // one written to both recordings appears twice.
        std::ranges::sort(words);
        expectConsecutive(words);
    }
}

/// Each start of a recording clears the status line. Without the error, the user would think that the
/// recording was successful.
TEST_F(RecordingControl, RepeatsErrorsThatPersistAfterARestart) {
    // The connections below belong to this object. Qt removes them when it is destroyed, so
    // signals sent after the test can't reach handlers that refer to its variables.
    const QObject line;
    QStringList shown;
    int savedWithout = 0;
    const char* missing = nullptr;
    // `shown` imitates the status line: a start clears it and messages are added to it. When a
    // recording is saved, the persisting error must be in it, otherwise `savedWithout` counts one
    // more.
    QObject::connect(operations, &OperationManager::sigStartOperation, &line, [&](Operation operation) {
        if (operation == Operation::Record)
            shown.clear();
    });
    QObject::connect(theApplication.get(), &Application::sigMessageLogged, &line,
                     [&](Application::Status, const QString& text) { shown += text; });
    QObject::connect(operations, &OperationManager::sigRecordingSaved, &line,
                     [&] { savedWithout += !shown.join('|').contains(missing); });
    fakeExportFilter.onCall = [&](const std::string& call) {
        if (call.starts_with("writeFrame") && call.find("/refusing/") != std::string::npos)
            Common::raiseUnlogged("No such pixels.");
    };
    // The first destination can't be created, so this format fails when a recording starts. The
    // second one can be created but refuses the frames, so it fails later. Both errors have to
    // come back after a restart.
    const std::pair<QString, const char*> formats[] = {
        {"/proc/none", "/proc/none"},
        {folder.path() + "/refusing", "No such pixels."},
    };
    for (const auto& [destination, reason] : formats) {
        // Set before the recording starts, because the handler for saved recordings reads it.
        missing = reason;
        changeRecordSettings([&](auto& record) {
            record.RecordDurationSeconds = 1;
            record.AutoRestartRecording = true;
            // The first format works, so recordings go on being saved and restarted despite the
            // failure of the second.
            record.FileSinkSettings = {format(formatName), format(formatName)};
            record.FileSinkSettings.back().destination = destination;
        });
        const int before = recordedFolders.size();
        operations->startRecording();
        EXPECT_TRUE(waitFor([&] { return recordedFolders.size() >= before + 2; }));
        EXPECT_EQ(std::exchange(savedWithout, 0), 0) << reason;
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
    }
    fakeExportFilter.onCall = nullptr;

    changeRecordSettings([&](auto& record) { record.FileSinkSettings = {format(formatName)}; });
    driver(3).period = std::chrono::hours(1);
    // The same rule for a silent camera. Two messages are needed, as the first could come from the
    // original recording alone.
    const auto count = [&] { return application.messages().filter("but sends no frames").size(); };
    operations->startRecording();
    EXPECT_TRUE(waitFor([&] { return count() >= 2; }));
}

TEST_F(RecordingControl, StartsTheNextRecordingWithItsFirstFrame) {
    changeRecordSettings([](auto& record) {
        record.RecordDurationSeconds = 1;
        record.AutoRestartRecording = true;
    });
    // Makes camera 3 deliver exactly one frame. It first waits until the camera asks for the next
    // one, since assigning the list replaces a response that hasn't been fetched yet.
    const auto trigger = [] {
        FakeCamera& camera = driver(3);
        camera.waitUntilFetching();
        const std::lock_guard lock(camera.mutex);
        camera.responses = {{1, ++camera.nextValue}};
        camera.isStopped = true;
        camera.changed.notify_all();
    };
    const auto folders = [this] { return QDir(folder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot); };
    const auto record = [&, this] {
        const std::size_t before = recorded(0).size();
        trigger();
        EXPECT_TRUE(waitFor([&] { return recorded(0).size() > before; }));
    };
    // Each case is something that happens while the next recording has been prepared but has no
    // frame yet. `recorded` is the number of new folders that must remain: 1 if the prepared one
    // stays empty and is removed, 2 if it gets a frame.
    struct {
        const char* then;
        std::function<void()> act;
        int recorded;
    } const cases[] = {
        {"it is stopped", [] {}, 1},
        {"a frame comes", [&] { record(); }, 2},
        {"it is paused", [&] { operations->togglePause({3}), trigger(), QThread::msleep(50); }, 1},
        {"none comes for long",
         [&] {
             // Waits until the names differ while their number is the same. An empty recording
             // whose time is over is thus replaced by a newer one instead of adding to the
             // folders.
             EXPECT_TRUE(waitFor(
                 [&, now = folders()] { return folders().size() == now.size() && folders() != now; }));
         },
         1}};
    // Without periods, the cameras send nothing on their own, so the test decides which recording
    // gets a frame.
    driver(3).period = driver(5).period = std::chrono::microseconds(0);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.then);
        // Folders of earlier cases remain, so each case counts from what exists at its start.
        const auto before = folders();
        operations->startRecording();
        record();
        // One new folder belongs to the recording with a frame, the other to the one prepared
        // after it.
        EXPECT_TRUE(waitFor([&] { return folders().size() == before.size() + 2; }));
        c.act();
        // An event alone must not preserve the prepared recording: the cases that expect a single
        // folder would otherwise end with two.
        operations->addEvent();
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
        EXPECT_TRUE(waitFor([&] { return folders().size() == before.size() + c.recorded; }));
        EXPECT_FALSE(recordings->activeRecordingKey().isEmpty());
    }
    EXPECT_THAT(application.messages(), Not(Contains("Nothing has been recorded.")));
}

TEST_F(RecordingControl, KeepsFramesOfOtherCamerasIfOneCannotRestart) {
    changeRecordSettings([](auto& record) {
        record.RecordDurationSeconds = 1;
        record.AutoRestartRecording = true;
    });
    displays->selected.clear();
    struct Stream {
        std::uint64_t counter = 0;
        std::atomic<std::size_t> sent = 0;
    };
    std::map<CameraKey, Stream> streams;
    for (const CameraKey key : {10, 11}) {
        // These frames are so large that a camera's frames since its last key frame can't be kept. So the
        // next recording needs another key frame, which the cameras only send when they are armed.
        const std::vector<std::uint8_t> large(9 << 20);
        // An uncompressed image has 4096 × 4096 bytes, which is 16 MiB. That leaves enough room
        // for a compressed picture of 9 MiB.
        driver(key).setFormat(
            Common::VideoDataType::create(8, 4096, 4096, 4096, Common::VideoFormat::Monochrome));
        driver(key).compress = [&stream = streams[key], large](std::uint8_t* image) {
            CompressedFrame record;
            // The first frame after arming is the sole key frame. The first 8 frames, numbers 0 to
            // 7, are large and add up to 72 MiB. Later ones have 4 bytes, which keeps the rest of
            // the test fast.
            record.isKeyFrame = stream.counter == 0;
            record.counter = stream.counter++;
            ++stream.sent;
            record.picture = std::span(large).first(record.counter < 8 ? large.size() : 4);
            record.write(image);
        };
        // Arming sets the counter back to 0, so the next frame is a key frame again. `sent` goes
        // on counting, because it is compared with everything recorded from this camera.
        driver(key).during = [&stream = streams[key]](const std::string& function) {
            if (function == "sdPrepareRecord")
                stream.counter = 0;
        };
        addCamera(key);
        driver(key).period = std::chrono::milliseconds(20);
    }
    displays->show({10, 11});
    operations->startRecording();
    recordFrames(10);
    // From now on camera 11 can't be armed, so it can't provide the key frame that the next
    // recording needs. Camera 10 has to continue without it.
    driver(11).arms = false;
    const int before = recordedFolders.size();
    EXPECT_TRUE(waitFor([&] { return recordedFolders.size() >= before + 2; }));
    operations->stop(true);
    EXPECT_TRUE(waitForEnd());
    // Allows for 10 frames that were sent outside of the recordings, such as those before the
    // start. A larger difference would mean that the failure of camera 11 cost frames of camera
    // 10.
    EXPECT_GE(recorded(0).size() + 10, streams[10].sent);
    // Stop the cameras' threads before removing the functions that they call.
    displays->show({});
    for (const CameraKey key : {10, 11})
        driver(key).compress = nullptr, driver(key).during = nullptr;
}

TEST_F(RecordingControl, ContinuesUntilTheNextRecordingCanStart) {
    changeRecordSettings([](auto& record) {
        record.RecordDurationSeconds = 1;
        record.AutoRestartRecording = true;
    });
    operations->startRecording();
    // Set after the start, so it is the next recording that fails. The current one has to continue
    // past its duration, and its folder isn't reported until a successor has started.
    fakeExportFilter.results["createInstances"] = 0;
    EXPECT_TRUE(waitFor([this] { return !application.messages().isEmpty(); }));
    const std::size_t before = recorded(0).size();
    EXPECT_TRUE(waitFor([&] { return recorded(0).size() > before + 1500; }));
    EXPECT_THAT(recordedFolders, IsEmpty());
    // The start keeps failing, but one message is enough: repeating it would flood the user while
    // the recording goes on.
    EXPECT_EQ(application.messages().size(), 1);
    fakeExportFilter.results.clear();
    EXPECT_TRUE(waitFor([this] { return recordedFolders.size() == 1; }));
    EXPECT_TRUE(operations->isRecording(0));
}

TEST_F(RecordingControl, ResumesRecordingWhenADriveIsReconnected) {
    const QString other = folder.path() + "/other";
    changeRecordSettings([&](auto& record) {
        record.RecordDurationSeconds = 1;
        record.AutoRestartRecording = true;
        record.FileSinkSettings += format(formatName);
        record.FileSinkSettings.back().destination = other;
    });
    // Moves the folder away and puts a plain file in its place, so nothing can be created below
    // this path until `plugIn` reverses it. There the file has to go first, since `QFile::rename`
    // doesn't overwrite an existing target.
    const auto unplug = [&] {
        EXPECT_TRUE(QFile::rename(other, other + ".away"));
        EXPECT_TRUE(QFile(other).open(QFile::WriteOnly));
    };
    const auto plugIn = [&] { EXPECT_TRUE(QFile::remove(other) && QFile::rename(other + ".away", other)); };
    // Searches the messages shown so far, so a text can be waited for just once: a second wait
    // would find the old message and return immediately.
    const auto waitForMessage = [this](const char* message) {
        EXPECT_TRUE(waitFor([&] { return application.messages().join('\n').contains(message); }));
    };
    operations->startRecording();
    recordFrames(1);
    unplug();
    waitForMessage("Unable to start recording");
    EXPECT_THAT(recordedFolders, IsEmpty()) << "it is in time for the next recording";
    plugIn();
    EXPECT_TRUE(waitFor([this] { return recordedFolders.size() == 2; }));

    // The drive is unplugged while frames are written to it.
    std::atomic<bool> isUnplugged = false;
    // Files that are already open can still be written after their folder has been renamed, so the
    // error of a missing drive has to be raised here.
    fakeExportFilter.onCall = [&](const std::string& call) {
        if (isUnplugged && call.rfind("writeFrame", 0) == 0 && call.find("/other/") != std::string::npos)
            Common::raiseUnlogged("Input/output error.");
    };
    // The folder disappears before the first write fails. In the opposite order, a restart could
    // still find the drive and begin a recording on it.
    unplug();
    isUnplugged = true;
    waitForMessage("Input/output error.");
    EXPECT_TRUE(waitForEnd());
    isUnplugged = false;
    // A failed recording would normally be opened for review. That would be in the way here,
    // because the recording is to continue as soon as the drive is back.
    EXPECT_FALSE(application->isReviewPerspective());
    // A camera can be deleted in the meantime, which also closes its device.
    const boost::weak_ptr<Camera> deleted = application->cameraManager()->camera(3);
    application->cameraManager()->deleteCameras({3});
    EXPECT_TRUE(waitFor([&] { return deleted.expired(); }));
    plugIn();
    EXPECT_TRUE(waitFor([this] { return operations->isRecording(5); }));
    EXPECT_FALSE(operations->isRecording(3));
    recordFrames(100);

    // Switching to the review ends the automatic restart.
    unplug();
    isUnplugged = true;
    EXPECT_TRUE(waitForEnd());
    isUnplugged = false;
    application->setPerspective(Application::ReviewPerspective, false);
    QTest::qWait(200);
    plugIn();
    application->setPerspective(Application::RecordPerspective, false);
    // Nothing may happen here, so the test can just wait. The time exceeds the recording duration
    // of 1 s, to give an unwanted restart the chance to show itself.
    QTest::qWait(1500);
    EXPECT_FALSE(operations->isRecording(0));

    // Recording continues on the other drive without waiting for this one.
    operations->startRecording();
    recordFrames(100);
    unplug();
    isUnplugged = true;
    EXPECT_TRUE(waitForEnd());
    isUnplugged = false;
    // The drive isn't plugged in this time. The restart therefore has to leave it out and use the
    // first destination.
    EXPECT_TRUE(waitFor([this] { return operations->isRecording(5); }));
    // The handler refers to `isUnplugged`, which ends with this function, so it has to be removed
    // first.
    fakeExportFilter.onCall = nullptr;
}

TEST_F(RecordingControl, DoesNotReportAnEmptyRecordingAfterADriveFailure) {
    fakeExportFilter.onCall = [this, frames = 0](const std::string& call) mutable {
        // The first 9 writes succeed. The 10th moves the whole folder away before it fails, so the
        // frames already written can't be found when the recording ends.
        if (call.rfind("writeFrame", 0) != 0 || ++frames < 10)
            return;
        QFile::rename(folder.path(), folder.path() + ".away");
        Common::raiseUnlogged("Input/output error.");
    };
    operations->startRecording();
    EXPECT_TRUE(waitForEnd());
    // Brings the folder back for the cleanup. It also fails if something has created the folder
    // again in the meantime, because `QFile::rename` doesn't replace an existing one.
    EXPECT_TRUE(QFile::rename(folder.path() + ".away", folder.path()));
    EXPECT_THAT(application.messages(), Not(Contains("Nothing has been recorded.")));
}

TEST_F(RecordingControl, EndsAllFormatsWithTheSameFrame) {
    changeRecordSettings([this](auto& record) {
        record.UseMemoryRecording = true;
        record.MemoryOnRecordStop = Application::RecordSettings::WriteToDisk;
        record.FileSinkSettings += format(formatName);
        record.FileSinkSettings.back().destination += "/other";
    });
    // At 20 µs per frame, more frames are likely to arrive while the recording stops. Formats that
    // end at slightly different moments would then have different last frames.
    driver(3).period = driver(5).period = std::chrono::microseconds(20);
    startRecording(5000);
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    for (const int camera : {0, 1}) {
        // `recorded` contains the frames of both formats, so each value must occur twice. A value
        // with one copy was written by one format and missed by the other. The output names the
        // highest value to show whether this happened at the end.
        std::map<std::uint32_t, int> copies;
        for (const std::uint32_t word : recorded(camera))
            ++copies[word];
        for (const auto& [word, count] : copies)
            EXPECT_EQ(count, 2) << word << " of " << copies.rbegin()->first;
    }
}

TEST_F(RecordingControl, DoesNotRecordToTheMountPointOfAMissingDrive) {
    operations->startRecording();
    recordFrames(1);
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    // The configuration remembers for each folder which drive it was on. The first recording
    // stores this, and replacing it with a different text makes the folder look as if its drive
    // were missing.
    const QString key = "Drives" + folder.path();
    EXPECT_FALSE(ConfigurationFile().value(key).toString().isEmpty());
    ConfigurationFile().setValue(key, folder.path());
    operations->startRecording();
    EXPECT_FALSE(operations->isRecording(0));
    EXPECT_THAT(application.messages().last().toStdString(), HasSubstr("isn't there. Connect it, or choose"));

    // If the user chooses the folder, the drive that it is on now is accepted.
    DestinationCheck::acceptDrive(folder.path());
    operations->startRecording();
    EXPECT_TRUE(operations->isRecording(0));
}

TEST_F(RecordingControl, ContinuesWithoutAFormatThatRejectsTheImages) {
    changeRecordSettings([&](auto& record) {
        FileSink::Settings other = format(formatName);
        other.destination += "/other";
        record.FileSinkSettings += other;
    });
    fakeExportFilter.onCall = [](const std::string& call) {
        if (call.rfind("writeFrame", 0) == 0 && call.find("/other/") != std::string::npos)
            Common::raiseUnlogged("It takes no such pictures.");
    };
    operations->startRecording();
    EXPECT_TRUE(waitFor([this] { return !application.messages().isEmpty(); }));
    // The frames come after the message, so they prove that the remaining format goes on once the
    // other has been dropped.
    recordFrames(100);
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    EXPECT_EQ(recordedFolders.size(), 1);
    EXPECT_THAT(
        application.messages(),
        ElementsAre("Unable to start recording for format 'fake export filter'. It takes no such pictures."));
}

TEST_F(RecordingControl, KeepsRecordingToOtherDrivesIfOneIsUnresponsive) {
    // Declared outside of the block because the folder is used again after the mount has ended
    // with it.
    const QTemporaryDir other;
    {
        const UnresponsiveMount mount(other.path());
        if (!mount.isMounted)
            GTEST_SKIP() << "Only root can mount a drive.";
        changeRecordSettings([&](auto& record) {
            record.FileSinkSettings += format(formatName);
            record.FileSinkSettings.back().destination = other.path();
        });
        operations->startRecording();
        recordFrames(100);
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
        EXPECT_EQ(recordedFolders.size(), 1);
        EXPECT_THAT(application.messages(),
                    Contains("Unable to start recording for format 'fake export filter'. The drive of \"" +
                             other.path() +
                             "\" doesn't answer. Check its cable or network, or choose another folder."));
    }

    // The drive responds again, but becomes unresponsive while frames are written to it.
    ASSERT_TRUE(waitFor([&] { return DestinationCheck::run(other.path(), formatName).empty(); }));
    std::atomic<bool> isUnresponsive = true;
    // Blocks the writing thread as long as the flag is true, like a drive that doesn't answer. It
    // raises no error, so the recording can end only if the user stops waiting.
    fakeExportFilter.onCall = [&isUnresponsive, path = other.path().toStdString()](const std::string& call) {
        if (call.rfind("writeFrame", 0) == 0 && call.find(path) != std::string::npos)
            isUnresponsive.wait(true);
    };
    operations->startRecording();
    recordFrames(100);
    person->aborts = true;
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    // One folder from each of the two recordings, both on the drive that works. The copy that is
    // stuck isn't reported yet.
    EXPECT_EQ(recordedFolders.size(), 2);
    EXPECT_THAT(application.messages().join('\n').toStdString(), HasSubstr("isn't complete yet"));
    person->aborts = false;
    // The keys are collected first because deleting recordings changes the map that they come
    // from.
    RecordingKeySet listed;
    for (const auto& [key, recording] : recordings->recordingMap())
        listed.insert(key);
    EXPECT_TRUE(recordings->deleteRecordings(listed));
    // Leaves out the blocked drive, so the recording that runs while the old copy finishes doesn't
    // depend on it.
    changeRecordSettings([this](auto& record) { record.FileSinkSettings = {format(formatName)}; });
    operations->startRecording();
    recordFrames(1);

    // The drive was only slow. Its copy of the deleted recording is the only one left.
    bool isDismissed = false;
    const QObject listener;
    // Messages of other topics can be dismissed as well. The flag therefore stays set once the
    // expected topic has come.
    QObject::connect(theApplication.get(), &Application::sigMessagesDismissed, &listener,
                     [&](quint64 topic) { isDismissed |= topic == finishRecordingTopic; });
    // The value changes before the notification: a woken thread compares it again and would go on
    // waiting if it were still true.
    isUnresponsive = false;
    isUnresponsive.notify_all();
    EXPECT_TRUE(waitFor([this] { return recordedFolders.size() == 3; }));
    EXPECT_TRUE(isDismissed) << "its message stays";
}

TEST_F(RecordingControl, ListsCompleteCopiesInsteadOfIncompleteOnes) {
    // Sorted by name, this folder comes first.
    const QString full = folder.filePath("A full drive");
    QDir().mkdir(full);
    changeRecordSettings([&](auto& record) {
        // The folder is first in the settings as well as by name, so neither order can make the
        // complete copy win by accident.
        record.FileSinkSettings.prepend(format(formatName));
        record.FileSinkSettings.front().destination = full;
    });
    std::atomic<int> written = 0;
    fakeExportFilter.onCall = [&written, path = full.toStdString()](const std::string& call) {
        // The first 10 frames reach the full drive, so an incomplete copy really exists and could
        // be listed by mistake.
        if (call.rfind("writeFrame", 0) == 0 && call.find(path) != std::string::npos && ++written > 10)
            Common::raise("The drive is full.");
    };
    for (const bool isRestarted : {false, true}) {
        changeRecordSettings([&](auto& record) {
            // No recording in this test lasts 60 s, so its duration can't be what ends it. The
            // passes differ in whether automatic restart is on, which may change how the failed
            // format is treated.
            record.RecordDurationSeconds = 60;
            record.AutoRestartRecording = isRestarted;
        });
        written = 0;
        const int before = recordings->recordingCount();
        operations->startRecording();
        EXPECT_TRUE(waitFor([&] { return recordings->recordingCount() >= before + 2; }))
            << "a file for each camera";
        operations->stop(false);
        EXPECT_TRUE(waitForEnd());
    }
    for (const auto& [key, recording] : recordings->recordingMap())
        EXPECT_FALSE(recording->path.startsWith(full)) << recording->path.toStdString();
}

TEST_F(RecordingControl, KeepsTheOpenRecordingWhenAnAbandonedFormatFinishes) {
    changeSettings([this](auto& settings) {
        settings.UseNamedRecordings = true;
        // The second format is blocked until the test releases it, while the first finishes
        // normally. Both write below the same named folder.
        settings.Record.FileSinkSettings = {format(formatName), format("second export filter")};
    });
    person->entry = "Run 7";
    std::atomic<bool> isSlow = true;
    fakeExportFilter.onCall = [&isSlow](const std::string& call) {
        if (call.rfind("writeFrame", 0) == 0 && call.find("/second export filter/") != std::string::npos)
            isSlow.wait(true);
    };
    QStringList saved;
    QObject::connect(operations, &OperationManager::sigRecordingSaved,
                     [&saved](const QString& path) { saved += path; });
    operations->startRecording();
    recordFrames(100);
    // The user gives up waiting for the blocked format, so the recording ends and is opened with
    // the first format alone.
    person->aborts = true;
    operations->stop(false);
    EXPECT_TRUE(waitForEnd());
    const RecordingKey active = recordings->activeRecordingKey();
    EXPECT_FALSE(active.isEmpty());

    isSlow = false;
    isSlow.notify_all();
    // Saved once when the recording ended and again when the abandoned format finished. The late
    // one must neither move the folder nor replace the recording that the user has open by now.
    EXPECT_TRUE(waitFor([&] { return saved.size() == 2; }));
    EXPECT_EQ(saved.first(), saved.last()) << "the folder had to keep its name";
    EXPECT_EQ(recordings->activeRecordingKey(), active);
    EXPECT_EQ(recordedFolders.size(), 1);
    EXPECT_EQ(application.messages().size(), 1);
}

TEST_F(RecordingControl, ForgetsAStopRequestedDuringAFailedStart) {
    driver(5).arms = false;
    // Requests the stop in the middle of the start, while camera 5 is being armed, which then
    // fails. If the request survived, it would affect the recording that is started next.
    driver(5).during = [this](const std::string& function) {
        if (function == "sdPrepareRecord")
            operations->stop(false);
    };
    operations->startRecording();
    EXPECT_TRUE(waitForEnd());
    driver(5).during = nullptr;
    driver(5).arms = true;
    operations->startRecording();
    recordFrames(1);
    operationChanges.clear();
    operations->stop(false);
    // The stop has to be announced anew. It would be missing if the manager believed that it was
    // already stopping.
    EXPECT_THAT(operationChanges, Contains(OperationChange{Operation::StoppingRecord, 0, false}));
    EXPECT_TRUE(waitForEnd());
}

TEST_F(RecordingControl, StoresAnEventInTheRecordingInWhichItWasAdded) {
    changeSettings([](auto& settings) { settings.UseNamedEvents = true; });
    fakeExportFilter.results["supportsEventMarkers"] = true;
    operations->startRecording();
    recordFrames(10);
    person->entry = "Bang";
    // Runs while the dialog for the name is open. The stop requested here has to wait for the
    // name, and the sleep and the event processing give it the opportunity to end the recording
    // too early.
    person->whileTyping = [this] {
        // Another event gets no name, and doesn't affect the first one.
        operations->addEvent();
        operations->stop(false);
        QThread::msleep(50);
        QCoreApplication::processEvents();
        EXPECT_TRUE(operations->isRecording(0));
    };
    operations->addEvent();
    EXPECT_TRUE(waitForEnd());
    const std::vector<std::string> calls = fakeExportFilter.takeCalls();
    const auto event =
        std::ranges::find_if(calls, [](const auto& call) { return call.ends_with(", Bang)"); });
    // The marker has to be written before the format is closed. If there is no such call, `event`
    // is the end of the list, which is not less than the other position, so the check fails then,
    // too.
    EXPECT_LT(event, std::ranges::find(calls, "clearInstances()"));
}

TEST_F(RecordingControl, DoesNotWaitForAnEventNameWhenQuitting) {
    changeSettings([](auto& settings) { settings.UseNamedEvents = true; });
    operations->startRecording();
    recordFrames(10);
    // These functions are called while the dialog is still open.
    person->whileTyping = [this] {
        operations->stopWaitingForEventName();
        operations->stop(true);
        EXPECT_TRUE(waitForEnd());
    };
    operations->addEvent();
    EXPECT_EQ(recordedFolders.size(), 1);
}

TEST_F(RecordingControl, RejectsMultipleCamerasIfTheFormatSupportsOne) {
    // The filter now reports a single capability, which doesn't include several cameras. Recording
    // both must be refused with a message, and selecting one of them is enough to make the same
    // format usable.
    fakeExportFilter.results["capabilities"] = Lumetra::ExportFilter::MultipleFramesPerFile;
    operations->startRecording();
    EXPECT_FALSE(operations->isRecording(0));
    EXPECT_THAT(application.messages(),
                ElementsAre("The record format does not support recording with multiple cameras"));
    displays->selected = {5};
    operations->startRecording();
    EXPECT_TRUE(operations->isRecording(5));
}

TEST_F(RecordingControl, DoesNotStartAboveTheMemoryLimit) {
    // With a limit of 0, the memory in use is already too much. This is raised to the caller as an
    // error rather than added to the messages.
    changeRecordSettings([](auto& record) { record.MemoryLimit = 0; });
    EXPECT_EQ(raisedText([&] { operations->startRecording(); }),
              "Recording cannot start because the memory limit has been surpassed");
    EXPECT_FALSE(operations->isRecording(0));
}

TEST_F(RecordingControl, UsesOnlyTheSelectedFormats) {
    EXPECT_TRUE(operations->recordFileSink("fake export filter"));
    // Settings created by default name no format. The list isn't empty, but starting must still be
    // refused as if nothing had been selected.
    changeRecordSettings([](auto& record) { record.FileSinkSettings = {FileSink::Settings()}; });
    EXPECT_FALSE(operations->recordFileSink("fake export filter"));
    EXPECT_EQ(raisedText([&] { operations->startRecording(); }),
              "Recording cannot start because no recording formats have been selected");
}
