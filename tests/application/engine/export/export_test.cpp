/*
 * Runs `Export` objects against a simulated recording and a fake export filter, and checks which
 * frames reach the filter, which calls it gets, and what outcome and message remain. A typical
 * test adds a stream, adjusts the settings, calls `create`, starts the export and waits for its
 * finished signal. The handler of that signal stores the outcome and destroys the export, so
 * results are read afterwards from the fixture, the fake filter or the application's messages.
 * Hooks in the reader and the filter let a test block, fail or stop an export at a chosen frame or
 * call.
 */
#include "application/engine/export/export.h"

#include "common/system/raise.h"
#include "tests/application/engine/recording/active_recording.h"
#include "tests/raised_text.h"

using namespace Ostrel;
using namespace testing;

namespace {

/// Collects the numbers of the frames that it receives. Rejects all frames while `rejectsFrames` is true.
struct Window : NotifyCameraFrame {
    // Atomic because a test changes it while an export is offering frames.
    std::atomic<bool> rejectsFrames = false;
    std::atomic<int> offers = 0;
    // Not protected by a lock, so tests read it only after the export has ended.
    std::vector<std::uint64_t> frames;

    bool notifyFrame(CameraFrame::Handle frame) override {
        EXPECT_EQ(frame->source(), CameraFrame::Export);
        // Counted before the rejection, so that repeated offers of a rejected frame can be seen
        // too.
        ++offers;
        if (rejectsFrames)
            return false;
        frames.push_back(frame->frame()->getFrameNumber());
        return true;
    }
};

class ExportTest : public ActiveRecordingTest {
protected:
    void TearDown() override {
        // An assertion that fails early can leave an export behind. It has to go before the base
        // class takes down what it set up for the test.
        running.reset();
        ActiveRecordingTest::TearDown();
    }
    void create(const Lumetra::ExportFilter::CameraDataHandle& stream, const ExportSettingsHandle& settings,
                bool timestampsOnly = false) {
        // Camera keys start at 1 and streams at 0, so the first stream gets the key 1 that the
        // signal handler expects.
        running =
            std::make_unique<Export>(settings, CameraKey(stream->stream + 1), stream, 0, timestampsOnly);
        // The handler destroys the sender while the signal is still being delivered, so `Export`
        // must not touch its own members after emitting it. Tests in turn must not use `running`
        // once `waitForEnd` has succeeded, because it is null by then.
        QObject::connect(running.get(), &Export::sigFinished,
                         [this](CameraKey camera, Export::Outcome reached) {
                             EXPECT_EQ(camera, 1u);
                             ++finished;
                             outcome = reached;
                             running.reset();
                         });
    }
    // `finished` is not cleared here. A test that runs several exports must set it to 0 before
    // each one, or this returns at once because of the previous run.
    bool waitForEnd() {
        return waitFor([this] { return finished > 0; });
    }
    /// Returns the names of the functions that were called to write the output.
    static std::vector<std::string> calls() {
        // Taking the calls also empties the list, so a second call of this function sees only what
        // happened since the first. The arguments are cut off at the parenthesis:
        // "closeInstance(0)" becomes "closeInstance".
        std::vector<std::string> calls = fakeExportFilter.takeCalls();
        for (std::string& call : calls)
            call = call.substr(0, call.find('('));
        return calls;
    }

    std::unique_ptr<Export> running;
    int finished = 0;
    Export::Outcome outcome{};
};

TEST_F(ExportTest, WritesTheConvertedFramesOfTheRange) {
    const auto stream = addStream("Cam 1", 100, "test_filter");
    const ExportSettingsHandle settings = request();
    settings->startTime = RecordedFrames::timeOf(20);
    // One tick after frame 29 is still before frame 30, so the range ends with frame 29.
    settings->stopTime = RecordedFrames::timeOf(29) + 1;
    Window window;
    create(stream, settings);
    // The range is already known before the export starts.
    EXPECT_EQ(running->firstFrame(), 20u);
    EXPECT_EQ(running->lastFrame(), 29u);
    running->addFrameListener(&window);
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(outcome, Export::Outcome::Complete);
    EXPECT_EQ(finished, 1);
    EXPECT_THAT(exported(0), ElementsAre(20, 21, 22, 23, 24, 25, 26, 27, 28, 29));
    EXPECT_EQ(window.frames, exported(0));
    // An unconverted frame holds its number in its first byte, as the test of the native format
    // shows with frame 2. The value 21 in frame 20 therefore proves that the filter of the camera
    // was applied.
    EXPECT_EQ(fakeExportFilter.frames[0][0]->getBuffer()->getData()[0], 21) << "not converted";
    EXPECT_EQ(calls().back(), "closeInstance");
}

TEST_F(ExportTest, DoesNotConvertFramesForTheNativeFormat) {
    const auto stream = addStream("Cam 1", 3, "test_filter");
    const ExportSettingsHandle settings = request();
    settings->filter = openFilter("Ostrel Video Library");
    // The native format makes no use of camera folders, so this setting must not leave an empty
    // one behind.
    settings->createCameraFolders = true;
    create(stream, settings);
    running->start();
    ASSERT_TRUE(waitForEnd());
    // The camera has the same filter as in the previous test, but the byte still equals the frame
    // number.
    EXPECT_EQ(fakeExportFilter.frames[0].at(2)->getBuffer()->getData()[0], 2);
    EXPECT_TRUE(QDir(folder.path()).isEmpty()) << "a folder that nothing goes into";
}

TEST_F(ExportTest, ReadsNoFramesWhenExportingOnlyTimestamps) {
    const auto stream = addStream("Cam 1", 100);
    const ExportSettingsHandle settings = request();
    settings->startTime = RecordedFrames::timeOf(41);
    // A range whose start and stop are equal contains exactly one frame, here number 41.
    settings->stopTime = settings->startTime;
    settings->oneFramePerFile = settings->addFrameNumber = true;
    Window window;
    create(stream, settings, true);
    running->addFrameListener(&window);
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(outcome, Export::Outcome::Complete);
    // Timestamps come without loading images, so neither the reader nor a listening window has
    // anything to do.
    EXPECT_EQ(reader->readFrames, 0);
    EXPECT_EQ(window.offers, 0);
    const std::string path = folder.path().toStdString() + "/Recording_2024-05-01_13_45_10_Cam_1";
    // The instance is opened with the plain name, and the number is added for each file. Numbers
    // in file names start at 1, so frame 41 goes to the file ending in "_42".
    EXPECT_THAT(fakeExportFilter.takeCalls(),
                ElementsAre("openInstance(" + path + ".fake, 1, none, 0)",
                            "writeTimestamp(" + path + "_42.fake, 133590447129100000, 0)",
                            "closeInstance(0)"));
}

TEST_F(ExportTest, ReadsOnlyAFewFramesAheadOfASlowDisk) {
    std::mutex disk;
    fakeExportFilter.onCall = [&](const std::string& call) {
        // Blocks only the writing of frames while the test holds the mutex. Opening and closing
        // the file go on as usual.
        if (call.starts_with("writeFrame"))
            std::lock_guard wait(disk);
    };
    create(addStream("Cam 1", 100), request());
    // Locked before the start, so that already the first frame gets stuck.
    std::unique_lock busy(disk);
    running->start();
    // One frame is being written, three are in the queue, and the reading thread holds another one.
    ASSERT_TRUE(waitFor([this] { return reader->readFrames == 5; }));
    // Gives the reading thread time to read too far, which a check made right after the fifth read
    // could miss.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(reader->readFrames, 5);

    // Stopping comes before unlocking, while the state is still known. Frame 0, which is being
    // written, and frames 1 to 3 in the queue still reach the file, but frame 4, which the reading
    // thread holds, is dropped. A stopped export counts as complete.
    running->stop();
    busy.unlock();
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(outcome, Export::Outcome::Complete);
    EXPECT_THAT(exported(0), ElementsAre(0, 1, 2, 3));
}

TEST_F(ExportTest, StartsEarlyEnoughToDecodeTheFirstFrame) {
    reader->isH264 = true;
    reader->gradualRefreshInterval = 30;
    const auto stream = addStream("Cam 1", 100);
    // Each pair holds the first frame of the range and the frame at which the output has to begin.
    // With an interval of 30, the start lies at least one whole interval earlier, on a multiple of
    // 30: 95 - 30 = 65 leads to 60, 90 - 30 = 60 stays 60, and 31 - 30 = 1 leads to 0. Frame 5 has
    // no full interval before it, so the stream's beginning is used.
    for (const auto& [wanted, first] : std::initializer_list<std::pair<std::uint64_t, std::uint64_t>>{
             {95, 60}, {90, 60}, {31, 0}, {5, 0}}) {
        // Drops the frames of the previous pair. Otherwise `exported(0).at(0)` would still be the
        // first frame of the first run.
        fakeExportFilter.reset();
        finished = 0;
        const ExportSettingsHandle settings = request();
        settings->filter = openFilter("Ostrel Video Library");
        settings->startTime = RecordedFrames::timeOf(wanted);
        create(stream, settings);
        running->start();
        ASSERT_TRUE(waitForEnd());
        EXPECT_EQ(exported(0).at(0), first) << wanted;
    }
}

TEST_F(ExportTest, CanBeStoppedWhileSearchingForAKeyFrame) {
    reader->isH264 = true;
    // The search runs backwards from frame 999 and gets to 990 after a few reads. Stopping from
    // within the read makes sure that the search is still going on.
    reader->onRead = [this](std::uint64_t number) {
        if (number == 990)
            running->stop();
    };
    const ExportSettingsHandle settings = request();
    settings->filter = openFilter("Ostrel Video Library");
    settings->startTime = RecordedFrames::timeOf(999);
    create(addStream("Cam 1", 1000), settings);
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(outcome, Export::Outcome::Complete);
    EXPECT_THAT(exported(0), IsEmpty());
    // Without a check for the stop, the search would go back through up to 1000 frames.
    EXPECT_LT(reader->readFrames, 20);
}

TEST_F(ExportTest, ReportsWhyWritingFailed) {
    // One way of failing: the expected end of the message, the setup of the fake filter, and the
    // number of frames that are stored nevertheless.
    struct Case {
        const char* text;
        std::function<void()> prepare;
        std::size_t written;
    };
    // Makes each call raise whose text starts with `wanted`. The pointer is kept by the hook,
    // which is fine for string literals.
    const auto raiseAt = [](const char* wanted) {
        fakeExportFilter.onCall = [wanted](const std::string& call) {
            if (call.starts_with(wanted))
                Common::raise("Drive is full.");
        };
    };
    // Covers both ways in which a filter reports a failure, a result of 0 and an exception, for
    // writing and for closing. A failure of the first write leaves no frames, while closing fails
    // after all 10 were stored. The message counts frames from 1, so "Frame 1" is number 0.
    const std::vector<Case> cases{
        {"Frame 1 can't be written.", [&] { fakeExportFilter.results["writeFrame"] = 0; }, 0},
        {"Drive is full.", [&] { raiseAt("writeFrame"); }, 0},
        {"Its file can't be completed.", [&] { fakeExportFilter.results["closeInstance"] = 0; }, 10},
        {"Drive is full.", [&] { raiseAt("closeInstance"); }, 10},
    };
    const auto stream = addStream("Cam 1", 10);
    for (const Case& c : cases) {
        // Has to come before `prepare`, as it removes the results and the hook of the previous
        // case.
        fakeExportFilter.reset();
        finished = 0;
        c.prepare();
        create(stream, request());
        running->start();
        ASSERT_TRUE(waitForEnd()) << c.text;
        EXPECT_EQ(outcome, Export::Outcome::Failed) << c.text;
        EXPECT_EQ(exported(0).size(), c.written) << c.text;
        EXPECT_EQ(application.messages().last(),
                  QStringLiteral("Export of camera \"Cam 1\" failed. %1").arg(c.text));
        // The instance is closed even if writing failed before.
        EXPECT_EQ(calls().back(), "closeInstance");
    }
}

TEST_F(ExportTest, SkipsFramesThatCannotBeRead) {
    const auto stream = addStream("Cam 1", 10);
    // Of the 10 frames, only number 9 is missing. Frames 3 and 4 exist but raise when they are
    // read.
    reader->firstMissing = 9;
    reader->onRead = [](std::uint64_t number) {
        if (number == 3 || number == 4)
            Common::raise("The drive has a scratch.");
    };
    create(stream, request());
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(outcome, Export::Outcome::Incomplete);
    EXPECT_THAT(exported(0), ElementsAre(0, 1, 2, 5, 6, 7, 8));
    // Frames 3, 4 and 9 make 3. Only the reason for the first skipped frame is given.
    EXPECT_EQ(application.messages().last(), "Export of camera \"Cam 1\" is incomplete. 3 frames were left "
                                             "out: The drive has a scratch.");
}

TEST_F(ExportTest, SkipsFramesWhoseSizeDoesNotFitTheFile) {
    reader->firstChanged = 6;
    const auto stream = addStream("Cam 1", 10);
    // Frames 6 to 9 have another size than frames 0 to 5. A file limited to one size takes that of
    // its first frame, so it gets 6 frames if the range starts at 0 and 4 if it starts at 6. With
    // one file per frame, or with a format that can mix sizes, all 10 are written.
    for (const auto& [holdsOneSize, oneFramePerFile, first, written] : {std::tuple(true, false, 0u, 6u),
                                                                        {true, false, 6u, 4u},
                                                                        {true, true, 0u, 10u},
                                                                        {false, false, 0u, 10u}}) {
        fakeExportFilter.reset();
        fakeExportFilter.results["capabilities"] = Lumetra::ExportFilter::MultipleFramesPerFile |
                                                   (holdsOneSize ? Lumetra::ExportFilter::OneSizePerFile : 0);
        finished = 0;
        const ExportSettingsHandle settings = request();
        settings->startTime = RecordedFrames::timeOf(first);
        settings->oneFramePerFile = settings->addFrameNumber = oneFramePerFile;
        create(stream, settings);
        running->start();
        ASSERT_TRUE(waitForEnd());
        EXPECT_EQ(exported(0).size(), written);
        EXPECT_EQ(outcome, written == 6 ? Export::Outcome::Incomplete : Export::Outcome::Complete);
    }
    // The messages of all runs are searched because the incomplete export was the first one. The
    // frame with number 6 is called 7, as messages count from 1.
    EXPECT_THAT(application.messages().join(' ').toStdString(),
                HasSubstr("4 frames were left out: Frame 7 has another size"));
}

TEST_F(ExportTest, ExportsAllFramesIfNoRangeIsSelected) {
    // These times belong to frames in the middle of the stream, as if the clock had been set back.
    const auto stream = addStream("Cam 1", 10);
    // Taken literally, these times would cut the export down to frames 3 to 7.
    stream->firstTime = RecordedFrames::timeOf(3);
    stream->lastTime = RecordedFrames::timeOf(7);
    create(stream, request());
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_THAT(exported(0), SizeIs(10));
}

// Looking up the two times gives frames 7 and 3, which is no usable range. The export then takes
// the whole stream instead of nothing.
TEST_F(ExportTest, ExportsAllFramesIfTheClockWasSetBackInTheRange) {
    const ExportSettingsHandle settings = request();
    // The first frame of this range comes after its last one.
    settings->startTime = RecordedFrames::timeOf(7);
    settings->stopTime = RecordedFrames::timeOf(3);
    const auto stream = addStream("Cam 1", 10);
    stream->lastTime = RecordedFrames::timeOf(9);
    create(stream, settings);
    running->start();
    ASSERT_TRUE(waitForEnd());
    EXPECT_THAT(exported(0), SizeIs(10));
}

TEST_F(ExportTest, WaitsUntilAllWindowsHaveTakenTheLastFrame) {
    Window windows[2];
    create(addStream("Cam 1", 2), request());
    for (Window& window : windows) {
        window.rejectsFrames = true;
        running->addFrameListener(&window);
    }
    running->start();
    // Offering each of the 2 frames once to both windows makes only 4 offers, so more than 10
    // prove that rejected frames are offered again.
    ASSERT_TRUE(waitFor([&] { return windows[0].offers + windows[1].offers > 10; }));
    // One window takes the frame, and the other one is removed.
    windows[0].rejectsFrames = false;
    running->removeFrameListener(&windows[1]);
    ASSERT_TRUE(waitForEnd());
    // Only the last frame is repeated until it is taken. Frame 0 was rejected and then skipped, so
    // that a busy window doesn't hold up the export.
    EXPECT_THAT(windows[0].frames, ElementsAre(1));
}

TEST_F(ExportTest, CanBeDestroyedWhileWaitingForAWindowOrTheUser) {
    const auto stream = addStream("Cam 1", 20);
    Window window;
    window.rejectsFrames = true;
    // With 20 frames, the numbers in file names have two digits, so this is the file of the first
    // frame.
    QFile existing(folder.filePath("Recording_2024-05-01_13_45_10_Cam_1_01.fake"));
    ASSERT_TRUE(existing.open(QIODevice::WriteOnly));
    // The first export waits for a window that rejects its frames, and the second one for the user's answer
    // about an existing file.
    for (const bool asks : {false, true}) {
        // Forgets earlier answers, so that the question about the existing file is really asked.
        filter->resetOverwriteAnswers();
        const ExportSettingsHandle settings = request();
        settings->oneFramePerFile = settings->addFrameNumber = asks;
        create(stream, settings);
        running->addFrameListener(&window);
        running->start();
        // Lets the export get as far as the point where it waits.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        // The destructor has to end either wait by itself, and it must still close the instance.
        running.reset();
        EXPECT_EQ(calls().back(), "closeInstance");
    }
    // Destroying an export is not reported as its end.
    EXPECT_EQ(finished, 0);
    // An export that was never started makes no calls.
    create(stream, request());
    running.reset();
    EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(ExportTest, ReportsWhyItCannotStart) {
    const auto stream = addStream("Cam 1", 10);
    const ExportSettingsHandle settings = request();
    QFile file(folder.filePath("Recording_2024-05-01_13_45_10_Cam_1_Start 2024-05-01 13.45.12.500.fake"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    EXPECT_EQ(raisedText([&] { create(stream, settings); }),
              "Unable to start export for camera \"Cam 1\". The existing file was kept.");
    // The path of a file can't be used as a folder, so this fails before any existing output file
    // matters.
    settings->folder = file.fileName();
    EXPECT_EQ(raisedText([&] { create(stream, settings); }),
              "Unable to start export for camera \"Cam 1\". Export folder could not be created.");
}

} // namespace
