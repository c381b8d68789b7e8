/*
 * Runs the engine with a temporary library folder and checks how its recordings are found, opened,
 * renamed, deleted and exported. Most tests create files first and then call `loadRecordings`,
 * because the manager lists a file by its key only after a search or an explicit addition. Results
 * are read from the manager, from the disk, and from the messages and questions collected for the
 * user. Slow operations are simulated by readers that wait for the test and by a drive that stops
 * responding, while timers act from within the event loop. The fixture sets the review directory
 * before the managers are created, and closes the application before it removes the simulated
 * user.
 */
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/export/export_settings.h"
#include "application/engine/hosting/export_filter_wrapper.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/recording/memory_file_sink.h"
#include "tests/application/engine/library/library_folder.h"
#include "tests/application/engine/running_application.h"
#include "tests/application/engine/stored_setting.h"
#include "tests/application/engine/test_person.h"
#include "tests/print_qt.h"
#include "tests/unresponsive_drive/unresponsive_drive.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QTimer>

using namespace Ostrel;
using namespace testing;

namespace {

/// A recording in memory without any frames.
struct InMemory : MemoryFileSink {
    InMemory() : MemoryFileSink(nullptr) {}
    bool supportsReview() override { return true; }
    bool openForReading(const QString&) override { return true; }
    Lumetra::ExportFilter::CameraDataList cameraData() override { return {}; }
};

/// A recording whose file can't be written.
struct WriteProtected : InMemory {
    // Both functions report a failure, so the manager must keep its list of events and tell the
    // user.
    bool addEventMarker(std::uint64_t, const QString&) override { return false; }
    bool removeEventMarker(std::uint64_t) override { return false; }
};

/// A recording whose search for frames ends when the test sets `isServed`, or when the recording is closed.
struct Searched : InMemory {
    bool openForReading(const QString&) override {
        // Resets the flag so that the same reader can be opened again after it was closed.
        isClosed = false;
        // Succeeds only if the test has served the search. Closing ends the wait as well, but
        // makes it fail.
        return waitFor([this] { return isServed || isClosed; }) && !isClosed;
    }
    bool closeReading() override { return isClosed = true; }
    // Atomic, because the flags are changed while a search may be waiting for them on another
    // thread.
    std::atomic<bool> isServed = false, isClosed = false;
};

/// Runs the engine with one review directory.
class RecordingsManagerTest : public Test, protected LibraryFolder {
protected:
    RecordingsManagerTest() {
        // The installed questions own the person from now on, so the pointer `person` is valid
        // only until they are replaced in the destructor.
        Questions::install(std::unique_ptr<Questions>(person));
        application->setInitialized();
        recordings.connectSignals();
    }
    ~RecordingsManagerTest() override {
        // The application is closed while the simulated user still exists, as closing may lead to
        // questions.
        application->close();
        Questions::install(nullptr);
    }

    RecordingsManager& createManager() const {
        // Must come before `createManagers`, so that the new manager starts with the library as
        // its only review directory.
        becomeReviewDirectory();
        application->createManagers();
        return *application->recordingsManager();
    }
    QStringList listed() const {
        QStringList keys;
        for (const auto& [key, recording] : recordings.recordingMap())
            keys += key;
        return keys;
    }

    /// Exports the open recording.
    void startExport(const QString& destination, Common::Timestamp from = {}) {
        // Without a start time, the export begins with the recording. It continues in the
        // background after this function returns, so tests must wait until `isExporting` is false.
        const auto request = boost::make_shared<ExportSettings>();
        request->format = ExportFilterManager::nativeFormatName();
        request->filter = boost::make_shared<ExportFilterWrapper>(
            request->format, theApplication->exportFilterManager()->modulePath(request->format),
            theApplication.get(), Operation::Export);
        request->folder = destination;
        request->startTime = from;
        request->cameras = {1, 2};
        application->operationManager()->startExport(request);
    }

    // The order of these members matters: the manager in the last line is created by the
    // application in the first one.
    RunningApplication application;
    TestPerson* const person = new TestPerson;
    RecordingsManager& recordings = createManager();
};

} // namespace

// Finding recordings

TEST(RecordingsRegistry, RejectsASecondRecordingWithTheSameKey) {
    // Uses no fixture, because the fixture has already initialized the application, and the first
    // recording must be added before that.
    const RunningApplication application;
    const auto recording = [](const QString& name, int directory) {
        const auto info = boost::make_shared<RecordingInfo>();
        info->name = name;
        info->directoryIndex = directory;
        return info;
    };
    RecordingsManager recordings;
    QStringList added;
    QObject::connect(&recordings, &RecordingsManager::sigRecordingAdded,
                     [&](const RecordingKey& key) { added += key; });
    EXPECT_TRUE(recordings.addRecording("early", recording("Early", 0)));
    theApplication->setInitialized();
    EXPECT_TRUE(recordings.addRecording("run", recording("Run 1", 1)));
    // The first recording keeps the key, and the rejected one doesn't appear in its directory 2
    // either.
    EXPECT_FALSE(recordings.addRecording("run", recording("Another", 2)));

    // No signal is emitted for recordings that are found at startup.
    EXPECT_THAT(added, ElementsAre("run"));
    EXPECT_EQ(recordings.recordingName("run"), "Run 1");
    // An unknown key gives a placeholder text for the name, but null for the info.
    EXPECT_EQ(recordings.recordingName("gone"), "[Recording Key: gone]");
    EXPECT_EQ(recordings.recordingInfo("gone"), nullptr);
    EXPECT_EQ(recordings.activeRecordingInfo(), nullptr);
    EXPECT_THAT(recordings.recordingsInDirectory(1), ElementsAre("run"));
    EXPECT_THAT(recordings.recordingsInDirectory(2), IsEmpty());
}

TEST_F(RecordingsManagerTest, FindsRecordingFilesAndFoldersWithOneRecording) {
    // A key ends at the first dot, so "b.vl" and "b.second.vl" share the key "b". The folder "P"
    // has two recordings and is skipped, as are "D/E/F", which lies one level too deep, and "Q",
    // which is outside the library.
    for (const char* name : {"b.vl", "a.vl", "R1/Ostrel Video Library/R1.vl", "P/x.vl", "P/y.vl", "D/E/m.vl",
                             "D/E/F/z.vl", "../Q/q.vl", "notes.txt", "b.second.vl"})
        touch(name);
    recordings.loadRecordings();
    EXPECT_THAT(listed(), ElementsAre("R1", "a", "b", "m"));
    // If several files have the same key, the first one by name is listed.
    EXPECT_EQ(recordings.recordingInfo("b")->path, path("Library/b.second.vl"));

    QFile::remove(path("Library/a.vl"));
    recordings.loadRecordings();
    EXPECT_THAT(listed(), ElementsAre("R1", "b", "m"));
    // The neighbors follow the order of the keys, and a null key marks either end.
    EXPECT_EQ(recordings.nextRecording("R1"), "b");
    EXPECT_TRUE(recordings.nextRecording("m").isNull());
    EXPECT_EQ(recordings.previousRecording("b"), "R1");
    EXPECT_TRUE(recordings.previousRecording("R1").isNull());
}

TEST_F(RecordingsManagerTest, PrefersARecordingToItsExportedCopy) {
    const QString recorded = touch("run.vl");
    // Lies beside the library, not inside it, and has the same key as the recorded file.
    touch("../Exported/run.vl");
    change([this](Application::Settings& settings) {
        settings.Export.Folder = path("Exported");
        settings.Review.ExportDirEnable = true;
    });
    recordings.loadRecordings();
    EXPECT_EQ(recordings.recordingInfo("run")->path, recorded);
    EXPECT_TRUE(recordings.deleteRecordings({"run"}));
    // The exported copy isn't listed until the next search. Otherwise, the user might think that the
    // recording still exists, and delete its copy, too.
    EXPECT_FALSE(QTest::qWaitFor([this] { return !listed().isEmpty(); }, 500));
    recordings.loadRecordings();
    ASSERT_THAT(listed(), ElementsAre("run"));
    EXPECT_EQ(recordings.recordingInfo("run")->path, path("Exported/run.vl"));
}

TEST_F(RecordingsManagerTest, KeepsChangesMadeDuringASlowSearch) {
    for (const char* const name : {"deleted.vl", "opened.vl", "renamed.vl", "slow/one/last.vl"})
        touch(name);
    recordings.loadRecordings();
    const auto opened = recordings.recordingInfo("opened");
    // Keeps the real reader for the files that are added below, since the opened recording now
    // gets one that waits.
    const auto format = opened->reader;
    const auto reader = boost::make_shared<Searched>();
    opened->reader = reader;

    std::optional<UnresponsiveDrive> drive;
    // Makes the inner folder unresponsive and starts a search, which returns to the test before it
    // is complete. The results it has already read become outdated by the changes that follow.
    const auto beginSearch = [&] {
        drive.emplace(path("Library/slow/one").toStdString());
        // After this timeout, the search has read the outer folder.
        recordings.loadRecordings(std::chrono::milliseconds(200));
    };
    beginSearch();
    // The search has already seen the file under its old name. When it ends, it must neither bring
    // back "renamed" nor drop "new" and "recorded".
    EXPECT_TRUE(recordings.renameRecording("renamed", "new"));
    recordings.addRecording(touch("recorded.vl"), format, false, 0);
    // The search ends while a recording is being opened.
    QTimer::singleShot(0, [&] { drive.reset(); });
    // Ends the connection when the test is over, since its function refers to local variables.
    const QObject listener;
    QObject::connect(&recordings, &RecordingsManager::sigRecordingMapChanged, &listener,
                     [&] { reader->isServed = true; });
    EXPECT_TRUE(recordings.openRecording("opened"));
    // The open recording must keep its info object, although the search has built a new list in
    // the meantime.
    EXPECT_EQ(recordings.activeRecordingInfo(), opened);
    EXPECT_THAT(listed(), ElementsAre("deleted", "last", "new", "opened", "recorded"));

    beginSearch();
    EXPECT_TRUE(recordings.deleteRecordings({"deleted"}));
    recordings.addWhenDriveResponds(touch("found.vl"), format, path("Library"));
    EXPECT_TRUE(waitFor([this] { return recordings.containsRecording("found"); }));
    drive.reset();
    // Cleared again after "found" was added, so that the next change of the list shows the end of
    // the search.
    reader->isServed = false;
    EXPECT_TRUE(waitFor([&] { return reader->isServed.load(); }));
    EXPECT_THAT(listed(), ElementsAre("found", "last", "new", "opened", "recorded"));
}

TEST_F(RecordingsManagerTest, UpdatesReviewDirectoriesWhenSettingsChange) {
    touch("mine.vl");
    for (const char* name : {"../Exported/out.vl", "../Recorded/run.vl"})
        touch(name);
    recordings.loadRecordings();
    int changes = 0;
    QObject::connect(&recordings, &RecordingsManager::sigReviewDirsChanged, [&] { ++changes; });
    const int mine = recordings.reviewDirectoryIndex(path("Library"));
    recordings.setReviewFilter(mine);

    change([this](Application::Settings& settings) {
        settings.Export.Folder = path("Exported");
        // The library is now both a record directory and a user directory. "out" isn't listed yet,
        // because the export folder is set but not enabled.
        settings.Record.FileSinkSettings = {{"None", path("Library")}, {"None", path("Recorded")}};
    });
    EXPECT_THAT(listed(), ElementsAre("mine", "run"));
    // A folder that is listed for two reasons stays until neither of them applies.
    EXPECT_THAT(recordings.reviewDirectories().at(path("Library")).kinds,
                ElementsAre(RecordingsManager::RecordDirectory, RecordingsManager::UserDirectory));
    change([this](Application::Settings& settings) {
        settings.Review.UserReviewDirs[path("Library")] = false;
        settings.Review.ExportDirEnable = true;
    });
    EXPECT_THAT(listed(), ElementsAre("mine", "out", "run"));
    // The index must not change while the directory stays listed, because the filter refers to it.
    EXPECT_EQ(recordings.reviewDirectoryIndex(path("Library")), mine);
    EXPECT_EQ(recordings.reviewFilterIndex(), mine);
    EXPECT_EQ(changes, 2);

    QList<int> filters;
    QObject::connect(&recordings, &RecordingsManager::sigReviewFilterChanged,
                     [&](int filter) { filters += filter; });
    change([this](Application::Settings& settings) {
        // Removes the last reason to list the library. The filter pointed to it, so it is reset to
        // -1 and reported once.
        settings.Review.RecordDirs = {{path("Library"), false}};
        settings.Export.Folder.clear();
    });
    EXPECT_THAT(listed(), ElementsAre("run"));
    // With an empty export folder in the settings, the default export directory is used instead.
    EXPECT_EQ(recordings.reviewDirectoryPath(
                  recordings.reviewDirectoryIndex(Application::directory(Application::Export))),
              Application::directory(Application::Export));
    EXPECT_EQ(recordings.reviewFilterIndex(), -1);
    EXPECT_THAT(filters, ElementsAre(-1));
    // If the directory is added again, it gets a new index.
    change([this](Application::Settings& settings) { settings.Review.RecordDirs.clear(); });
    // Indexes aren't reused, so an old index can't suddenly mean another directory.
    EXPECT_GT(recordings.reviewDirectoryIndex(path("Library")), mine);
}

// Opening and closing

TEST_F(RecordingsManagerTest, OpensARecordingWithItsCamerasAndEvents) {
    record("run.vl", {100, 50});
    record("other.vl", {1});
    recordings.loadRecordings();
    QStringList opened;
    QObject::connect(&recordings, &RecordingsManager::sigActiveRecordingChanged,
                     [&](const RecordingKey& key) { opened += key; });
    ASSERT_TRUE(recordings.openRecording("run"));
    const auto run = recordings.activeRecordingInfo();
    EXPECT_EQ(run->start, at(0));
    // The 100 frames are 10 ms apart, so the last one is at 99 * 10 = 990 ms. The longer of the
    // two cameras determines the end.
    EXPECT_EQ(run->stop, at(990));
    ASSERT_EQ(application->cameraManager()->cameras(true).size(), 2);
    EXPECT_EQ(application->cameraManager()->reviewCamera(2)->name(), "Camera 2");
    EXPECT_EQ(storedSetting("RecordingsManager/ActiveRecording"), "run");

    recordings.addEvent(at(100), true, "Start");
    // A second event at the same time doesn't replace the first one, so the name remains "Start".
    recordings.addEvent(at(100), true, "Again");
    // With `false`, the given name is ignored and the event is stored without one.
    recordings.addEvent(at(200), false, "Not asked for");
    // There is no event at this time, and removing it has no effect.
    recordings.removeEvent(at(300));
    QString name;
    EXPECT_TRUE(recordings.eventName(at(100), name));
    EXPECT_EQ(name, "Start");
    EXPECT_TRUE(recordings.eventName(at(200), name));
    EXPECT_EQ(name, "");
    recordings.removeEvent(at(200));
    EXPECT_FALSE(recordings.eventName(at(200), name));

    ASSERT_TRUE(recordings.openRecording("other"));
    EXPECT_EQ(application->cameraManager()->cameras(true).size(), 1);
    // Read the recording from its file again.
    recordings.loadRecordings();
    ASSERT_TRUE(recordings.openRecording("run"));
    // The event comes from the file, because the search has replaced the info that held it in
    // memory. The removed event is gone there, too.
    EXPECT_THAT(recordings.activeRecordingInfo()->events, ElementsAre(Pair(at(100), "Start")));

    QFile::remove(path("Library/other.vl"));
    // The failed attempt has already closed "run", so no recording is active and no review camera
    // remains. The unknown key fails without a message.
    EXPECT_FALSE(recordings.openRecording("other"));
    EXPECT_FALSE(recordings.openRecording("unknown"));
    EXPECT_EQ(recordings.activeRecordingKey(), "");
    EXPECT_TRUE(application->cameraManager()->cameras(true).empty());
    EXPECT_THAT(application.messages(),
                ElementsAre("Failed to open recording file.\n\nFile does not exist."));
    // "other" appears twice because the search, too, announces the open recording again. The
    // second failed attempt adds nothing, as no recording was active any more.
    EXPECT_THAT(opened, ElementsAre("run", "other", "other", "run", ""));

    // Simulate that another computer continues the recording.
    QFile::remove(path("Library/run.vl"));
    record("run.vl", {200, 50});
    ASSERT_TRUE(recordings.openRecording("run"));
    // The end is read again when opening: 199 * 10 = 1990 ms instead of the 990 known before.
    EXPECT_EQ(recordings.activeRecordingInfo()->stop, at(1990));
    EXPECT_EQ(application->cameraManager()->reviewCamera(1)->description().frameCount, 200u);
}

TEST_F(RecordingsManagerTest, ReportsErrorsWhenStoringOrRemovingEvents) {
    const auto info = boost::make_shared<RecordingInfo>();
    info->name = "run";
    info->path = touch("run.vl");
    info->reader = boost::make_shared<WriteProtected>();
    // Entered directly into the info, since the reader would refuse to store it.
    info->events[at(0)] = "Start";
    recordings.addRecording("run", info);
    ASSERT_TRUE(recordings.openRecording("run"));
    recordings.removeEvent(at(0));
    recordings.addEvent(at(10), true, "Stop");
    // The list must match the file: the event that couldn't be removed stays, and the one that
    // couldn't be stored is missing.
    EXPECT_THAT(info->events, ElementsAre(Pair(at(0), "Start")));
    EXPECT_THAT(application.messages(),
                ElementsAre("The event marker can't be removed from recording \"run\".",
                            "The event marker can't be stored in recording \"run\"."));
}

TEST_F(RecordingsManagerTest, ShowsAbortableProgressWhileOpeningARecording) {
    const auto info = boost::make_shared<RecordingInfo>();
    const auto reader = boost::make_shared<Searched>();
    info->path = touch("run.vl");
    info->reader = reader;
    recordings.addRecording("run", info);
    // Delays the frames long enough for the progress to be displayed.
    QTimer::singleShot(800, [&] { reader->isServed = true; });
    EXPECT_TRUE(recordings.openRecording("run"));
    EXPECT_EQ(person->progress, "Looking for the frames of \"run.vl\" ...");
    recordings.closeActiveRecording();
    // Without this, the second search would succeed immediately and could not be aborted.
    reader->isServed = false;
    person->aborts = true;
    EXPECT_FALSE(recordings.openRecording("run"));
    // Aborting was the user's own decision, so it isn't reported as an error.
    EXPECT_THAT(application.messages(), IsEmpty());
    EXPECT_TRUE(waitFor([&] { return reader->isClosed.load(); })) << "its search goes on";
}

TEST_F(RecordingsManagerTest, DoesNotOpenAnotherRecordingWhileOpeningOne) {
    // Both recordings share this reader, so a second attempt that opened or closed anything would
    // also disturb the first one.
    const auto reader = boost::make_shared<Searched>();
    for (const QString name : {"run", "ended"}) {
        const auto info = boost::make_shared<RecordingInfo>();
        info->path = touch(name + ".vl");
        info->reader = reader;
        recordings.addRecording(name, info);
    }
    // Runs while "run" is still being opened. The reader is served first, so that the outer call
    // can finish after the inner one was refused.
    QTimer::singleShot(0, [&] {
        reader->isServed = true;
        EXPECT_FALSE(recordings.openRecording("ended"));
    });
    EXPECT_TRUE(recordings.openRecording("run"));
    EXPECT_EQ(recordings.activeRecordingKey(), "run");
    EXPECT_FALSE(reader->isClosed);
}

TEST_F(RecordingsManagerTest, ReportsThePathOfAFileThatIsNotARecording) {
    QFile file(touch("torn.vl"));
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(QByteArray(10'000, 'x'));
    file.close();
    recordings.loadRecordings();
    EXPECT_FALSE(recordings.openRecording("torn"));
    EXPECT_EQ(recordings.activeRecordingKey(), "");
    ASSERT_FALSE(application.messages().empty());
    // The reason follows after the path, so only the beginning of the text is compared.
    EXPECT_THAT(application.messages().back().toStdString(),
                HasSubstr("Failed to open recording file \"" + path("Library/torn.vl").toStdString() + '"'));
}

TEST_F(RecordingsManagerTest, NeverBlocksTheMainThreadOnAnUnresponsiveDrive) {
    // Builds a conversion with a single step, so that the stored result can be compared later.
    const auto steps = [](const char* name) {
        Common::Conversion::Sequence sequence;
        sequence.push_back({name});
        return sequence;
    };
    record("run.vl", {100});
    record("other.vl", {100});
    record("unwanted.vl", {1});
    application->setPerspective(Application::ReviewPerspective, false);
    recordings.loadRecordings();
    ASSERT_TRUE(recordings.openRecording("run"));
    // The user cancels each wait. Otherwise, the calls below would wait for a drive that doesn't
    // respond.
    person->aborts = true;
    {
        const UnresponsiveDrive drive(folder.path().toStdString());
        recordings.addEvent(at(10), true, "Event");
        // The event was not stored in the file, so it must not be displayed either.
        EXPECT_THAT(recordings.activeRecordingInfo()->events, IsEmpty());
        // Three quick changes are made while none can be written. The last one, "debayer", must be
        // in the file at the end.
        for (const char* const name : {"rotate", "yuvcvt", "debayer"})
            application->cameraManager()->reviewCamera(1)->setConversion(steps(name));
        recordings.closeActiveRecording();
        // These calls return false because the wait was canceled, and the list stays as it was.
        // The pending changes are still carried out when the drive responds again.
        EXPECT_FALSE(recordings.openRecording("other"));
        EXPECT_FALSE(recordings.renameRecording("other", "renamed"));
        EXPECT_FALSE(recordings.deleteRecordings({"unwanted"}));
        EXPECT_THAT(listed(), ElementsAre("other", "run", "unwanted"));
        // The drive records which calls reach it from the main thread. Even a single one could
        // freeze the user interface.
        EXPECT_THAT(UnresponsiveDrive::callsOfMainThread(), IsEmpty());
    }
    // The canceled changes were completed before the folder was searched.
    EXPECT_TRUE(waitFor([this] { return listed() == QStringList({"renamed", "run"}); }));
    person->aborts = false;
    EXPECT_TRUE(recordings.openRecording("renamed"));
    ASSERT_TRUE(recordings.openRecording("run"));
    EXPECT_TRUE(recordings.activeRecordingInfo()->reader->cameraData()->front()->conversion ==
                steps("debayer"));
}

// The recording in memory

TEST_F(RecordingsManagerTest, AsksBeforeDiscardingTheMemoryRecording) {
    record("run.vl", {1});
    recordings.loadRecordings();
    recordings.addMemoryRecording(boost::make_shared<InMemory>(), at(0), true);
    EXPECT_EQ(recordings.activeRecordingKey(), MEMORY_RECORDING_KEY);
    EXPECT_THAT(recordings.recordingName(MEMORY_RECORDING_KEY).toStdString(),
                StartsWith("MEMORY_RECORDING_20"));
    // The recording belongs to no review directory, so a search must not remove it for lack of a
    // file.
    EXPECT_EQ(recordings.recordingInfo(MEMORY_RECORDING_KEY)->directoryIndex, -1);
    recordings.loadRecordings();
    EXPECT_EQ(recordings.activeRecordingKey(), MEMORY_RECORDING_KEY);

    person->agrees = false;
    // Refusing to discard the memory recording doesn't prevent the other one from being opened.
    // Both remain in the list.
    EXPECT_TRUE(recordings.openRecording("run"));
    EXPECT_TRUE(recordings.containsRecording(MEMORY_RECORDING_KEY));
    // The user is also asked when the program closes, even though another recording is open.
    EXPECT_FALSE(application->operationManager()->canClose(true));
    // One question came from opening "run", the other from the attempt to close.
    EXPECT_EQ(person->asked.size(), 2);
    person->agrees = true;
    QStringList deleted;
    QObject::connect(&recordings, &RecordingsManager::sigRecordingsDeleted,
                     [&](const RecordingKeySet& keys) { deleted += *keys.begin(); });
    EXPECT_TRUE(recordings.closeMemoryRecording());
    EXPECT_THAT(deleted, ElementsAre(MEMORY_RECORDING_KEY));
    // Discarding the memory recording must not close the recording that is open instead.
    EXPECT_EQ(recordings.activeRecordingKey(), "run");
}

TEST_F(RecordingsManagerTest, ReleasesTheFramesOfAClosedMemoryRecording) {
    auto frames = boost::make_shared<InMemory>();
    const boost::weak_ptr<InMemory> watched = frames;
    // Hands over the only pointer and leaves `frames` null, so the test itself doesn't keep the
    // recording alive.
    recordings.addMemoryRecording(std::exchange(frames, nullptr), at(0), true);
    EXPECT_TRUE(recordings.closeMemoryRecording());
    // Any reference left in the manager or the application would keep the frames in memory.
    EXPECT_TRUE(watched.expired());
}

// Changing files

TEST_F(RecordingsManagerTest, RenamesARecordingWithItsFolder) {
    record("R1/Ostrel Video Library/R1.vl", {10});
    record("plain.vl", {10});
    touch("R1/TIFF/R1.tif");
    recordings.loadRecordings();
    recordings.openRecording("R1");
    const QStringList before = onDisk();
    // These names contain a dot, a path or special letters, are blank, or are already in use.
    // Surrounding spaces don't make a name different, so "R1 " equals "R1".
    for (const char* name : {"Run.1", "", " ", "../R2", "plain", "R1", "Größe", "R1 "})
        EXPECT_FALSE(recordings.renameRecording("R1", name)) << name;
    EXPECT_EQ(onDisk(), before);
    // All eight names are refused, but two of them without a message.
    EXPECT_EQ(application.messages().size(), 6);

    // The space at the end is removed. The recording's folder and file get the new name, while the
    // exported "R1.tif" keeps its own.
    EXPECT_TRUE(recordings.renameRecording("R1", "Run 1 "));
    EXPECT_THAT(onDisk(),
                ElementsAre("Run 1", "Run 1/Ostrel Video Library", "Run 1/Ostrel Video Library/Run 1.vl",
                            "Run 1/TIFF", "Run 1/TIFF/R1.tif", "plain.vl"));
    EXPECT_EQ(recordings.activeRecordingKey(), "Run 1");
    EXPECT_EQ(recordings.activeRecordingInfo()->path, path("Library/Run 1/Ostrel Video Library/Run 1.vl"));
    // This file lies directly in the library, so the folder around it must not be renamed.
    EXPECT_TRUE(recordings.renameRecording("plain", "simple"));
    EXPECT_THAT(listed(), ElementsAre("Run 1", "simple"));
}

TEST_F(RecordingsManagerTest, DoesNotRenameFoldersOutsideReviewDirectories) {
    const QString file = record("../Elsewhere/Deep/run.vl", {1});
    // Creates a reader for the native format. Its folder "Written" has nothing to do with the
    // recording's location.
    const auto reader = boost::make_shared<FileSink>(
        FileSink::Settings{ExportFilterManager::nativeFormatName(), path("Written")}, Operation::Review);
    // Passes the folder instead of the file, and -1 because it belongs to no review directory.
    recordings.addRecording(QFileInfo(file).path(), reader, false, -1);
    EXPECT_TRUE(recordings.renameRecording("run", "walk"));
    // "Deep" contains nothing but this recording, but it keeps its name because it is outside the
    // review directories.
    EXPECT_TRUE(QFile::exists(path("Elsewhere/Deep/walk.vl")));
}

TEST_F(RecordingsManagerTest, DoesNotRenameTheUsersOwnFolders) {
    touch("Documents/clip.vl");
    touch("Documents/letter.txt");
    touch("Trip/day/Ostrel Video Library/day.vl");
    recordings.loadRecordings();
    EXPECT_TRUE(recordings.renameRecording("clip", "clip2"));
    // The folder "Documents" has a different name than the recording and contains other files, so
    // only the file is renamed.
    EXPECT_THAT(onDisk(), IsSupersetOf({"Documents/clip2.vl", "Documents/letter.txt"}));
    // This file lies too deep for the search, so it is added by hand, with the reader of another
    // recording of the same format.
    recordings.addRecording(path("Library/Trip/day/Ostrel Video Library/day.vl"),
                            recordings.recordingInfo("clip2")->reader, false, 0);
    EXPECT_TRUE(recordings.renameRecording("day", "night"));
    // The folder "day" had the recording's name and is renamed with it, but its parent "Trip"
    // stays.
    EXPECT_THAT(onDisk(), Contains("Trip/night/Ostrel Video Library/night.vl"));
}

TEST_F(RecordingsManagerTest, ListsANewRecordingInsteadOfOlderOnesWithItsName) {
    record("take.vl", {1});
    record("Sub/take.vl", {2});
    recordings.loadRecordings();
    ASSERT_TRUE(recordings.openRecording("take"));
    // Either of the two files may be listed, so the test finds out which one it is and uses the
    // other as the new recording.
    const QString old = recordings.activeRecordingInfo()->path;
    const QString recent = path(old.endsWith("Sub/take.vl") ? "Library/take.vl" : "Library/Sub/take.vl");
    recordings.addRecording(recent, recordings.recordingInfo("take")->reader, true, 0);
    EXPECT_EQ(recordings.activeRecordingInfo()->path, recent);
    recordings.loadRecordings();
    // The search finds both files again, but must not return to the older one.
    EXPECT_EQ(recordings.activeRecordingInfo()->path, recent);
    EXPECT_TRUE(recordings.deleteRecordings({"take"}));
    // Deleting affects the listed file, not another one that happens to share its key.
    EXPECT_TRUE(QFile::exists(old));
}

TEST_F(RecordingsManagerTest, UpdatesARecordingThatGrewAfterItWasFound) {
    const QString path = touch("run.vl");
    recordings.loadRecordings();
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("more");
    // Closing writes the 4 bytes to the disk before their size is determined again.
    file.close();
    // The key is already listed with the same path, so the entry is updated instead of being
    // rejected. The local `path` hides the function, which therefore needs `this`.
    recordings.addWhenDriveResponds(path, recordings.recordingInfo("run")->reader, this->path("Library"));
    EXPECT_TRUE(waitFor([this] { return recordings.recordingInfo("run")->size == 4; }));
}

TEST_F(RecordingsManagerTest, DoesNotRenameANestedReviewDirectory) {
    touch("Exports/run.vl");
    touch("Exports/other.tif");
    change([this](Application::Settings& settings) {
        // The folder is now reached in two ways, as a part of the library and as a directory of
        // its own, but its recording is listed once.
        settings.Review.UserReviewDirs[path("Library/Exports")] = true;
    });
    EXPECT_THAT(listed(), ElementsAre("run"));
    recordings.loadRecordings();
    EXPECT_TRUE(recordings.renameRecording("run", "walk"));
    // The settings refer to "Exports" by its path, so renaming the folder would make them point to
    // nothing.
    EXPECT_THAT(onDisk(), ElementsAre("Exports", "Exports/other.tif", "Exports/walk.vl"));
}

TEST_F(RecordingsManagerTest, DeletesFoldersLeftEmptyByADeletedRecording) {
    record("R1/Ostrel Video Library/R1.vl", {10});
    touch("R2/Ostrel Video Library/R2.vl");
    touch("R2/TIFF/R2.tif");
    // Has the same name as the library folder itself, which must not be mistaken for the
    // recording's own folder.
    touch("Library.vl");
    recordings.loadRecordings();
    recordings.openRecording("R1");
    EXPECT_TRUE(recordings.deleteRecordings({"R1"}));
    EXPECT_EQ(recordings.activeRecordingKey(), "");
    EXPECT_TRUE(recordings.deleteRecordings({"R2", "Library"}));
    // "R1" disappears with its empty subfolder. "R2" loses the subfolder of the recording, but
    // stays because the TIFF file is still in it.
    EXPECT_THAT(onDisk(), ElementsAre("R2", "R2/TIFF", "R2/TIFF/R2.tif"));
    EXPECT_TRUE(listed().empty());
}

TEST_F(RecordingsManagerTest, KeepsListingRecordingsThatCannotBeDeleted) {
    touch("a.vl");
    touch("b.vl");
    recordings.loadRecordings();
    // Removes the file without telling the manager, so that deleting it will fail.
    QFile::remove(path("Library/a.vl"));
    // One failure makes the result false, but doesn't stop the others: "b" is deleted, and "a"
    // remains listed.
    EXPECT_FALSE(recordings.deleteRecordings({"a", "b"}));
    EXPECT_THAT(listed(), ElementsAre("a"));
    EXPECT_THAT(application.messages(),
                ElementsAre("Failed to delete file \"a.vl\". The file could not be removed."));
}

// During an export

TEST_F(RecordingsManagerTest, RejectsChangesDuringAnExport) {
    // Long enough for the export to be still running during the checks below.
    record("run.vl", {200, 200});
    record("other.vl", {10});
    recordings.loadRecordings();
    recordings.openRecording("run");
    startExport(folder.path());
    OperationManager& operations = *application->operationManager();
    ASSERT_TRUE(operations.isExporting(0));
    // The recording is already open, so nothing has to be closed, and the call succeeds in spite
    // of the export.
    EXPECT_TRUE(recordings.openRecording("run"));
    recordings.loadRecordings();
    // The export still reads this recording, so a search must not discard its camera data.
    EXPECT_TRUE(recordings.activeRecordingInfo()->cameraData);
    EXPECT_FALSE(recordings.openRecording("other"));
    EXPECT_FALSE(recordings.closeActiveRecording());
    EXPECT_FALSE(recordings.renameRecording("run", "walk"));
    EXPECT_FALSE(recordings.deleteRecordings({"other"}));
    // Each of the four refused calls gives its own message.
    EXPECT_EQ(application.messages().size(), 4);
    EXPECT_EQ(recordings.activeRecordingKey(), "run");
    ASSERT_TRUE(waitFor([&] { return !operations.isExporting(0); }));
    EXPECT_FALSE(operations.exportFailed());
    EXPECT_TRUE(recordings.openRecording("other"));
}

TEST_F(RecordingsManagerTest, ListsExportedPartsOfARecordingSeparately) {
    record("run.vl", {20, 20});
    recordings.loadRecordings();
    recordings.openRecording("run");
    // The recording has 20 frames from 0 to 190 ms, so both start times lie within it and produce
    // different parts.
    for (const int from : {50, 100}) {
        startExport(path("Library"), at(from));
        // The next export may start only after this one has ended.
        ASSERT_TRUE(waitFor([&] { return !application->operationManager()->isExporting(0); }));
    }
    ASSERT_TRUE(waitFor([this] { return listed().size() == 3; }));
    EXPECT_EQ(recordings.activeRecordingKey(), "run");
    const QStringList before = listed();
    recordings.loadRecordings();
    // The parts must get the same keys from a search as they got when they were added after the
    // export.
    EXPECT_EQ(listed(), before);
    EXPECT_TRUE(recordings.openRecording(before.last()));
    // The keys are sorted, and the part that starts at 100 ms comes last.
    EXPECT_EQ(recordings.activeRecordingInfo()->start, at(100));
}

TEST_F(RecordingsManagerTest, AbortsAnExportIfTheUserAgreesToQuit) {
    record("run.vl", {200, 200});
    recordings.loadRecordings();
    recordings.openRecording("run");
    startExport(folder.path());
    OperationManager& operations = *application->operationManager();
    person->agrees = false;
    // The user declines, so the program stays open and the export continues. Only the second
    // answer aborts it.
    EXPECT_FALSE(operations.canClose(true));
    person->agrees = true;
    EXPECT_TRUE(operations.canClose(true));
    EXPECT_FALSE(operations.isExporting(0));
    // The user has agreed to the abort, so it isn't reported as a failed export.
    EXPECT_THAT(application.messages(), IsEmpty());
}
