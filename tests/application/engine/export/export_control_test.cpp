/*
 * Exports a recording of artificial streams through a fake filter and checks how the operation
 * manager starts, runs, aborts and ends the export. The fake filter logs its calls, keeps the
 * frames of each output, and can be told to fail or to hang in a chosen call. The manager's
 * reports arrive in operationChanges: a start and a stop for each camera that is really exported,
 * then a stop for key 0 when the whole export is over. Tests wait for that last report before they
 * look at results, except where the start fails at once.
 */
#include "common/system/raise.h"
#include "tests/application/engine/recording/active_recording.h"
#include "tests/raised_text.h"

#include <QTimer>

using namespace Ostrel;
using namespace testing;

namespace {

class ExportControlTest : public ActiveRecordingTest {
protected:
    // With this as the filter's only capability, the manager exports the cameras one after another
    // instead of together.
    static constexpr int oneByOne = Lumetra::ExportFilter::MultipleFramesPerFile;

    bool waitForEnd() {
        return waitFor([this] {
            // The list may still be empty, and back() must not be called then. The stop of key 0
            // comes after those of the cameras, so nothing of the export is pending once it is
            // last.
            return !operationChanges.empty() &&
                   operationChanges.back() == OperationChange{Operation::Export, 0, false};
        });
    }
    // The argument is the rest of the file name with its leading underscore, such as
    // "_Cam_1_000005", or empty for a file without a camera name.
    QString path(const QString& camera) const {
        return QStringLiteral("%1/Recording_2024-05-01_13_45_10%2.fake").arg(folder.path(), camera);
    }
    QString existing(const QString& camera) const {
        // Creates an empty file at the path, so that an export to it meets an existing file.
        QFile file(path(camera));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        return file.fileName();
    }
    /// Returns the filter's calls without their paths. `openInstance` and `writeFrame` aren't included.
    static std::vector<std::string> outputs() {
        std::vector<std::string> outputs;
        // For createInstances, the text up to ".fake" and the character after it is cut, which
        // leaves the camera names and frame counts, such as "Cam 1:10)".
        for (const std::string& call : fakeExportFilter.takeCalls())
            if (call.starts_with("createInstances"))
                outputs.push_back(call.substr(call.find(".fake") + 6));
            else if (!call.starts_with("writeFrame") && !call.starts_with("openInstance"))
                outputs.push_back(call);
        return outputs;
    }
    static OperationChange started(CameraKey camera) { return {Operation::Export, camera, true}; }
    static OperationChange stopped(CameraKey camera) { return {Operation::Export, camera, false}; }
};

TEST_F(ExportControlTest, ExportsTheSelectedCamerasSimultaneously) {
    addStream("Cam 1", 10);
    addStream("Cam 2", 20);
    addStream("Empty", 0);
    addStream("Cam 4", 30);
    // Only camera 2 is on display, so its exported frames must show up there as well.
    displays->visible = {2};
    operations->startExport(request({2, 3, 4}));
    EXPECT_TRUE(operations->isExporting(0));
    EXPECT_TRUE(operations->isExporting(4));
    // Camera 3 has no frames. It is left out without making the export fail.
    EXPECT_FALSE(operations->isExporting(3));
    // The values start at 7 so that the checks notice if exportProgress() leaves them untouched.
    std::uint64_t first = 7, last = 7;
    operations->exportProgress(4, &first, &last);
    // Frames are counted from 0, so the last of 30 is number 29.
    EXPECT_EQ(last, 29u);
    // Camera 1 isn't part of the export, so both values are reset to 0.
    operations->exportProgress(1, &first, &last);
    EXPECT_EQ(first + last, 0u);
    EXPECT_EQ(raisedText([&] { operations->startExport(request({1})); }), "Export already in progress");

    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(operations->exportFailed());
    EXPECT_FALSE(operations->exportCanceled());
    // Outputs are numbered by their place in the export and not by camera: 0 is "Cam 2" and 1 is
    // "Cam 4", because the empty camera gets none.
    EXPECT_EQ(exported(0).size(), 20u);
    EXPECT_EQ(exported(1).size(), 30u);
    EXPECT_EQ(displays->displays[2].waitForFrames(20).size(), 20u);
    // Both cameras share one createInstances call but finish independently, so the order of the
    // calls isn't fixed.
    EXPECT_THAT(outputs(), UnorderedElementsAre("Cam 2:20 Cam 4:30)", "closeInstance(0)", "closeInstance(1)",
                                                "clearInstances()"));
    EXPECT_THAT(operationChanges,
                UnorderedElementsAre(started(2), started(4), stopped(2), stopped(4), stopped(0)));
}

TEST_F(ExportControlTest, ExportsOneCameraAtATimeIfTheFormatRequiresIt) {
    fakeExportFilter.results["capabilities"] = oneByOne;
    for (const char* name : {"Cam 1", "Cam 2", "Cam 3"})
        addStream(name, 10);
    operations->startExport(request({1, 2, 3}));
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(operations->exportFailed());
    // Here the order matters: a camera may start only after the one before it has stopped.
    EXPECT_THAT(operationChanges, ElementsAre(started(1), stopped(1), started(2), stopped(2), started(3),
                                              stopped(3), stopped(0)));
    EXPECT_THAT(outputs(), ElementsAre("Cam 1:10)", "closeInstance(0)", "clearInstances()", "Cam 2:10)",
                                       "closeInstance(0)", "clearInstances()", "Cam 3:10)",
                                       "closeInstance(0)", "clearInstances()"));
}

TEST_F(ExportControlTest, ExportsNoFurtherCamerasAfterTheUserAborts) {
    fakeExportFilter.results["capabilities"] = oneByOne;
    for (const char* name : {"Cam 1", "Cam 2", "Cam 3"})
        addStream(name, 1'000'000);
    operations->startExport(request({1, 2, 3}));
    // Some frames must have been written before the abort, while a million per camera leave the
    // first one far from finished.
    ASSERT_TRUE(waitFor([] { return exported(0).size() > 10; }));
    operations->stopExport();
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(operations->exportCanceled());
    EXPECT_FALSE(operations->exportFailed());
    // Cameras 2 and 3 have no entries because they were not started.
    EXPECT_THAT(operationChanges, ElementsAre(started(1), stopped(1), stopped(0)));
}

TEST_F(ExportControlTest, ExportsNoFurtherCamerasAfterAWriteError) {
    fakeExportFilter.results["capabilities"] = oneByOne;
    // A result of 0 makes each writeFrame call fail.
    fakeExportFilter.results["writeFrame"] = 0;
    addStream("Cam 1", 10);
    addStream("Cam 2", 10);
    operations->startExport(request({1, 2}));
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(operations->exportFailed());
    EXPECT_THAT(operationChanges, ElementsAre(started(1), stopped(1), stopped(0)));
}

TEST_F(ExportControlTest, ExportsTheOtherCamerasIfOneCannotStart) {
    for (const char* name : {"Cam 1", "Cam 2", "Cam 3"})
        addStream(name, 10);
    // This is the name that the first camera's output will get, so that camera alone is held up by
    // an existing file.
    const QString kept = existing("_Cam_1_Start 2024-05-01 13.45.12.500");
    // The same result is expected whether the cameras are exported together or one by one.
    for (const bool isOneByOne : {false, true}) {
        if (isOneByOne)
            fakeExportFilter.results["capabilities"] = oneByOne;
        fakeExportFilter.frames.clear();
        operationChanges.clear();
        operations->startExport(request({1, 2, 3}));
        ASSERT_TRUE(waitForEnd());
        EXPECT_TRUE(operations->exportFailed());
        EXPECT_EQ(application.messages().last(),
                  "Unable to start export for camera \"Cam 1\". The existing file was kept.");
        EXPECT_THAT(operationChanges,
                    UnorderedElementsAre(started(2), stopped(2), started(3), stopped(3), stopped(0)));
        // The second of the three outputs belongs to the second camera.
        EXPECT_EQ(exported(1).size(), isOneByOne ? 0u : 10u);
    }
    operationChanges.clear();
    operations->startExport(request({1}));
    // With no camera left to export, the end is reported before startExport() returns, so no
    // waiting is needed.
    EXPECT_THAT(operationChanges, ElementsAre(stopped(0)));
    EXPECT_TRUE(operations->exportFailed());
    EXPECT_FALSE(operations->isExporting(0));
}

TEST_F(ExportControlTest, ExportsTheOtherCamerasIfOneHasDamagedFrames) {
    fakeExportFilter.results["capabilities"] = oneByOne;
    addStream("Cam 1", 10);
    addStream("Cam 2", 5);
    // Frames from number 5 on can't be read. This costs the first camera half of its ten frames
    // and the second camera none of its five.
    reader->firstMissing = 5;
    operations->startExport(request({1, 2}));
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(operations->exportFailed());
    // Both cameras write to output 0 in turn, so it holds 5 + 5 = 10 frames.
    EXPECT_EQ(exported(0).size(), 10u);
    EXPECT_EQ(operationChanges.back(), stopped(0));
}

TEST_F(ExportControlTest, DoesNotBlockTheMainThreadWhileClosingFiles) {
    std::atomic<bool> isSlow = true;
    // Holds the filter in clearInstances until the test releases it. The flag is atomic because
    // the filter runs on another thread than the test.
    fakeExportFilter.onCall = [&](const std::string& call) {
        while (call.starts_with("clearInstances") && isSlow)
            std::this_thread::yield();
    };
    addStream("Cam 1", 10);
    operations->startExport(request({1}));
    ASSERT_TRUE(waitFor([this] { return operationChanges.back() == stopped(1); }));
    // The camera is finished, but the export counts as running until its files are closed, and a
    // second one is refused until then.
    EXPECT_TRUE(operations->isExporting(0));
    EXPECT_EQ(raisedText([&] { operations->startExport(request({1})); }), "Export already in progress");
    isSlow = false;
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(operations->isExporting(0));
    EXPECT_FALSE(operations->exportFailed());
}

TEST_F(ExportControlTest, AbandonsAnAbortedExportIfTheDriveIsUnresponsive) {
    std::atomic<bool> isUnresponsive = true, isWriting = false;
    fakeExportFilter.onCall = [&](const std::string& call) {
        // The assignment in the condition tells the test that a writeFrame call is being held, and
        // other calls pass at once.
        while ((isWriting = call.starts_with("writeFrame")) && isUnresponsive)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    addStream("Cam 1", 10);
    operations->startExport(request({1}));
    ASSERT_TRUE(waitFor([&] { return isWriting.load(); }));
    operations->stopExport();
    // The export is reported as ended although the filter is still stuck in writeFrame.
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(operations->isExporting(0));
    EXPECT_THAT(application.messages(), ElementsAre("The last export to \"" + folder.path() +
                                                    "\" isn't complete yet: a drive doesn't answer."));
    // The abandoned export is still using the filter.
    const boost::weak_ptr<ExportFilterWrapper> previousFilter = filter;
    // Replacing the fixture's filter drops its reference, so only the abandoned export can keep
    // the previous one alive.
    filter = openFilter("fake export filter");
    EXPECT_FALSE(previousFilter.expired());
    isUnresponsive = false;
    // Waiting for the old filter to go also keeps the flags that its callback refers to alive
    // until it is done with them.
    EXPECT_TRUE(waitFor([&] { return previousFilter.expired(); }));
}

TEST_F(ExportControlTest, AsksBeforeOverwritingARecordingInTheNativeFormat) {
    filter = openFilter("Ostrel Video Library");
    addStream("Cam 1", 10);
    // The native format puts the cameras into one file, so its name has no camera part.
    const QString file = existing("");
    operations->startExport(request({1}));
    EXPECT_EQ(person->asked, QStringList(file));
    // The person's preset answer declines. This ends the export as canceled, not failed, before
    // startExport() returns.
    EXPECT_THAT(operationChanges, ElementsAre(stopped(0)));
    EXPECT_TRUE(operations->exportCanceled());
    EXPECT_FALSE(operations->exportFailed());
    EXPECT_THAT(outputs(), Not(Contains("Cam 1:10)")));

    using Answer = Questions::Overwrite;
    // YesToAll comes twice to show that the question is asked again in the second of these
    // exports.
    for (const Answer answer : {Answer::Yes, Answer::YesToAll, Answer::YesToAll}) {
        person->answer = answer;
        person->asked.clear();
        fakeExportFilter.frames.clear();
        operations->startExport(request({1}));
        ASSERT_TRUE(waitForEnd());
        EXPECT_EQ(person->asked, QStringList(file)) << "The last answer holds for its own export alone.";
        EXPECT_FALSE(operations->exportCanceled());
        EXPECT_EQ(exported(0).size(), 10u);
    }

    // The path takes a detour through the parent folder and back to the same file, so comparing
    // the two paths as plain text wouldn't reveal that they are the same.
    recording->path =
        folder.path() + "/../" + QFileInfo(folder.path()).fileName() + '/' + QFileInfo(file).fileName();
    EXPECT_EQ(raisedText([&] { operations->startExport(request({1})); }),
              "The recording can't be exported into its own file. Choose another folder.");
}

TEST_F(ExportControlTest, AbortsIfTheUserCancelsTheOverwriteQuestion) {
    addStream("Cam 1", 1'000'000);
    addStream("Cam 2", 1'000'000);
    const ExportSettingsHandle settings = request({1, 2});
    settings->oneFramePerFile = settings->addFrameNumber = true;
    // The last frame, 999,999, has six digits, so the fifth frame's file is numbered 000005.
    existing("_Cam_1_000005");
    person->answer = Questions::Overwrite::Cancel;
    operations->startExport(settings);
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(operations->exportCanceled());
    EXPECT_FALSE(operations->exportFailed());
    // Frames 1 to 4 were written before the question about the fifth came up.
    EXPECT_EQ(exported(0).size(), 4u);
}

TEST_F(ExportControlTest, ReportsWhyItCannotStart) {
    // Returns the text of the raised error, or an empty text if the export starts.
    const auto startError = [this] {
        return raisedText([this] { operations->startExport(request({1, 2})); });
    };
    // Each step below removes the cause of one error and so uncovers the next, which is why their
    // order matters.
    recordings->closeActiveRecording();
    EXPECT_EQ(startError(), "No recording is selected");
    recordings->openRecording(recording->name);
    EXPECT_EQ(startError(), "The selected recording has no cameras");
    addStream("Cam 1", 0);
    EXPECT_EQ(startError(), "The selected cameras have no frames");
    addStream("Cam 2", 10);
    fakeExportFilter.results["createInstances"] = 0;
    EXPECT_EQ(startError(), "Export failed to start. Check the log for more details.");
    const ExportSettingsHandle reversed = request({2});
    reversed->startTime = RecordedFrames::timeOf(5);
    reversed->stopTime = RecordedFrames::timeOf(2);
    // The filter would still fail at this point, so this error shows that the times are checked
    // before files are opened.
    EXPECT_EQ(raisedText([&] { operations->startExport(reversed); }),
              "The start time is later than the stop time");
    // A start that raises an error must not report a change, not even an end.
    EXPECT_THAT(operationChanges, IsEmpty());

    fakeExportFilter.results.clear();
    // The first camera is still empty, but one camera with frames is enough.
    EXPECT_EQ(startError(), "");
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(operations->exportFailed());
}

TEST_F(ExportControlTest, PreventsQuittingWhileFilesAreBeingOpened) {
    // The drive is slow when the files are opened, which fails, and when they are discarded.
    std::atomic<bool> isDriveBusy = false;
    fakeExportFilter.onCall = [&](const std::string& call) {
        isDriveBusy = call.starts_with("createInstances") || call.starts_with("clearInstances");
        while (isDriveBusy)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    fakeExportFilter.results["createInstances"] = 0;
    QTimer logout;
    // The timer fires on the main thread while startExport() is still waiting for the drive, so it
    // stands for a logout at that moment.
    QObject::connect(&logout, &QTimer::timeout, [&] {
        if (!isDriveBusy)
            return;
        EXPECT_FALSE(operations->canClose(true));
        // The drive is released only after the question, so each of the two slow calls meets one
        // attempt to quit.
        isDriveBusy = false;
    });
    logout.start(1);
    person->agrees = false;
    addStream("Cam 1", 10);
    EXPECT_EQ(raisedText([&] { operations->startExport(request({1})); }),
              "Export failed to start. Check the log for more details.");
    const QString warning =
        "The application is exporting a recording!\n\nPlease stop exporting before continuing.";
    // There is one warning for opening the files and one for discarding them.
    EXPECT_EQ(person->asked, QStringList({warning, warning}));
    EXPECT_TRUE(operations->canClose(true));
    // The callback refers to local variables of this test, so it has to be removed before they go
    // out of scope.
    fakeExportFilter.onCall = nullptr;
}

TEST_F(ExportControlTest, StopsTheExportWhenTheApplicationCloses) {
    addStream("Cam 1", 1'000'000);
    operations->startExport(request({1}));
    application->close();
    // There is no wait here, so close() itself must have brought the export to its end.
    EXPECT_EQ(operationChanges.back(), stopped(0));
    EXPECT_THAT(outputs(), Contains("clearInstances()"));
}

} // namespace
