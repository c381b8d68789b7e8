/*
 * Tests the export pane against a fake export filter and a recording whose frames are generated in
 * memory. The fixture opens a recording with two streams and then builds the pane, which estimates
 * the required space in the background; tests therefore wait for fields to change instead of
 * reading them at once. Most checks go through the visible controls, found by their texts. Two
 * hooks control the timing: OpenRecording::hold() stops the estimate, and the filter's `onCall`
 * slows or stops the writing of frames. The filter object is shared between tests, so the fixture
 * resets it first.
 */
#include "application/export/export_widget.h"

#include "application/cameras/camera_view.h"
#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/export/video_streams_list.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "tests/application/engine/recording/recorded_frames.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/mouse_input.h"
#include "tests/unresponsive_mount.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <QToolBar>

using namespace Ostrel;
using namespace testing;

namespace {

/// A recording that lets a test pause the space estimate.
struct OpenRecording : RecordedFrames {
    bool supportsReview() override { return true; }
    bool openForReading(const QString&) override { return true; }
    bool closeReading() override { return true; }
    bool frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* number,
                           Common::Timestamp* found) override {
        std::unique_lock lock(mutex);
        // Waits as long as the recording is held; the condition is checked again after each
        // wake-up. The lock is kept during the lookup too, so hold() returns only when no lookup
        // is under way.
        goOn.wait(lock, [this] { return !isHeld; });
        return RecordedFrames::frameNumberAtTime(stream, time, number, found);
    }
    void hold(bool held) {
        const std::lock_guard lock(mutex);
        isHeld = held;
        // Wakes up all waiting threads, as more than one lookup may be stopped here.
        goOn.notify_all();
    }

    std::mutex mutex;
    std::condition_variable goOn;
    bool isHeld = false;
};

class ExportWidgetTest : public Test {
protected:
    ExportWidgetTest() {
        // Results set by an earlier test would otherwise change the estimate that makePane() waits
        // for.
        fakeExportFilter.reset();
        theApplication->setPerspective(Application::ReviewPerspective, false);
        // The 101 frames have the numbers 0 to 100.
        open("Recording", 0, 101);
        makePane();
    }
    ~ExportWidgetTest() override {
        // Lets a stopped lookup go on before the pane is destroyed, even if a failed assertion
        // ended the test while the recording was held.
        reader->hold(false);
        pane.reset();
    }

    void makePane() {
        pane = std::make_unique<ExportWidget>(&locator());
        pane->connectSignals();
        // The field stays empty until the first estimate ends, either with a size or with "N/A".
        // After this wait, tests start from a settled state.
        EXPECT_TRUE(waitFor([this] { return field("Required") != ""; }));
    }
    /// Opens a recording with two streams.
    void open(const QString& name, std::uint64_t firstFrame, std::uint64_t frames) {
        auto recording = boost::make_shared<RecordingInfo>();
        recording->name = name;
        recording->path = folder.path();
        recording->start = RecordedFrames::timeOf(firstFrame);
        // The stop time is that of the last frame, not the one after it: open("Another", 50, 300)
        // covers frames 50 to 349. `frames` must be at least 1.
        recording->stop = RecordedFrames::timeOf(firstFrame + frames - 1);
        // All recordings share one reader, so hold() and `firstMissing` affect whichever recording
        // is open.
        recording->reader = reader;
        recording->cameraData = boost::make_shared<std::vector<Lumetra::ExportFilter::CameraDataHandle>>();
        for (const char* camera : {"Left", "Right"}) {
            auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
            stream->stream = int(recording->cameraData->size());
            stream->name = camera;
            stream->frameCount = frames;
            stream->firstTime = recording->start;
            stream->lastTime = recording->stop;
            stream->dataType = RecordedFrames::dataType();
            // Null unless the test has set a compression before it calls open().
            stream->compression = compression;
            recording->cameraData->push_back(stream);
        }
        RecordingsManager& recordings = *theApplication->recordingsManager();
        recordings.addRecording(name, recording);
        // A failed assertion leaves just this helper; the test itself continues.
        ASSERT_TRUE(recordings.openRecording(name));
        QCoreApplication::processEvents();
    }

    template <typename Button>
    Button* button(const QString& text) {
        // Needs nothing but text(), so it finds labels as well as buttons. The text must match
        // completely, and the first match wins.
        for (Button* button : pane->findChildren<Button*>())
            if (button->text() == text)
                return button;
        return nullptr;
    }
    QCheckBox* check(const QString& text) { return button<QCheckBox>(text); }
    /// Returns the combo box that contains `item`.
    QComboBox* box(const QString& item) {
        // A null result is also used as proof that no list offers the item.
        for (QComboBox* box : pane->findChildren<QComboBox*>())
            if (box->findText(item) >= 0)
                return box;
        return nullptr;
    }
    /// Selects an item as a user does.
    void choose(const QString& item) {
        QComboBox* const list = box(item);
        list->setCurrentText(item);
        // Qt emits activated() only when a user picks an item, not when code changes the
        // selection. The item has to exist, because `list` isn't checked for null.
        emit list->activated(list->currentIndex());
    }
    QString field(const QString& name) { return pane->findChild<QLineEdit*>(name)->text(); }
    QPushButton* startButton() {
        // Compares just a part of the text, since the caption changes between "Start Export",
        // "Cancel Export" and "Canceling Export...".
        for (QPushButton* button : pane->findChildren<QPushButton*>())
            if (button->text().contains("Export"))
                return button;
        return nullptr;
    }
    VideoStreamsList& streams() { return *pane->findChild<VideoStreamsList*>(); }
    FrameLocator& locator() { return *program.control().bottomPane()->frameLocator(); }
    /// Returns the numbers of the first and the last frame to export, or -1 if no time is set.
    std::pair<int, int> range() {
        const auto number = [](Common::Timestamp time) {
            // A time of 0 ticks means that no limit is set. Otherwise the distance from the first
            // frame gives the number: 10 frame distances after `firstTime` is frame 10.
            return time.ticks() ? int((time - RecordedFrames::firstTime) / RecordedFrames::distance) : -1;
        };
        const ExportSettingsHandle request = pane->exportSettings();
        return {number(request->startTime), number(request->stopTime)};
    }

    void chooseFolder(const QString& path) {
        Application::Settings settings = theApplication->settings();
        settings.Export.Folder = path;
        // Keeps the filter's configuration dialog from opening when an export starts.
        settings.Export.ShowFormatConfig = false;
        theApplication->setSettings(settings);
        // Destroys the old pane first. The assignment in makePane() alone would build the new pane
        // while the old one still exists.
        pane.reset();
        makePane();
    }
    /// Runs an export until it ends. Returns the messages shown to the user.
    std::string exportAll() {
        // Messages from before would end the wait below at once.
        program.questions.shownTexts.clear();
        startButton()->click();
        EXPECT_TRUE(waitFor([this] { return !program.questions.shownTexts.isEmpty(); }));
        // Joins several texts with a bar, for example a question and the folder it refers to.
        return program.questions.shownTexts.join('|').toStdString();
    }

    const QTemporaryDir folder;
    const boost::shared_ptr<OpenRecording> reader = boost::make_shared<OpenRecording>();
    /// The compression used by the recordings that are opened.
    Common::CompressionInfoHandle compression;
    // Declared after the folder and the reader, so the program and its open recording go away
    // before them. The pane, which uses the program's frame locator, goes first.
    RunningProgram program;
    std::unique_ptr<ExportWidget> pane;
};

} // namespace

TEST_F(ExportWidgetTest, ListsStreamsAndKeepsAtLeastOneSelected) {
    ASSERT_EQ(streams().count(), 2);
    EXPECT_THAT(streams().item(0)->text().toStdString(), StartsWith("Left (Monochrome"));
    EXPECT_THAT(streams().selectedKeys(), ElementsAre(1, 2));
    const auto tools = pane->findChild<QToolBar*>();
    EXPECT_TRUE(tools->isEnabled());
    // 8 bytes per frame.
    EXPECT_EQ(field("Required"), "1.6 KB");

    streams().clearSelection();
    // With nothing selected, the first stream is exported nevertheless.
    EXPECT_THAT(pane->exportSettings()->cameras, ElementsAre(1));
    // One stream is left: 101 frames of 8 bytes are 808 bytes, instead of 1616 for both.
    EXPECT_TRUE(waitFor([this] { return field("Required") == "0.8 KB"; }));
    theApplication->recordingsManager()->closeActiveRecording();
    EXPECT_TRUE(waitFor([this] { return streams().count() == 0; }));
    EXPECT_FALSE(tools->isEnabled()) << "there is no format to change";
    EXPECT_FALSE(startButton()->isEnabled());
    EXPECT_EQ(startButton()->toolTip(), "Not ready for export\nNo cameras selected");
}

TEST_F(ExportWidgetTest, KeepsTheSelectionWhenEmptySpaceIsClicked) {
    // The positions of the items are needed for the clicks, so the list must have its layout.
    pane->show();
    VideoStreamsList& list = streams();
    // The point is 3 pixels below the last item, where the list is empty. The second click hits
    // the item itself and selects it alone.
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {},
                      list.visualItemRect(list.item(1)).bottomLeft() + QPoint(5, 3));
    EXPECT_THAT(list.selectedKeys(), ElementsAre(1, 2));
    QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.item(1)).center());
    EXPECT_THAT(list.selectedKeys(), ElementsAre(2));
}

TEST_F(ExportWidgetTest, EstimatesTimestampListsWithoutReadingFrames) {
    fakeExportFilter.results["needsImageData"] = false;
    compression = boost::make_shared<Common::CompressionInfo>();
    compression->module = "fake_codec.dll";
    // From frame 0 on, nothing can be read, so an estimate that needed image data would fail.
    reader->firstMissing = 0; // the frames don't have to be read
    open("Compressed", 0, 51);
    // Two streams of 51 frames with 8 bytes each are 816 bytes. The first recording needed 1.6 KB,
    // so the wait can't end with the old value.
    EXPECT_TRUE(waitFor([this] { return field("Required") == "0.8 KB"; }));
}

TEST_F(ExportWidgetTest, OffersOnlyFileOptionsThatTheFormatSupports) {
    struct Case {
        int capabilities;
        bool isEnabled, isChecked;
    };
    // The box can be changed for 3 and 7, which have both of the lowest two bits set. With just
    // one of them the choice is fixed: off for 1, on for 2 and 6.
    for (const Case& expected : {Case{2, false, true}, Case{3, true, true}, Case{1, false, false},
                                 Case{7, true, false}, Case{6, false, true}}) {
        fakeExportFilter.results["capabilities"] = expected.capabilities;
        pane.reset();
        makePane();
        const QCheckBox* oneFramePerFile = check("One Frame Per File");
        EXPECT_EQ(oneFramePerFile->isEnabled(), expected.isEnabled) << expected.capabilities;
        EXPECT_EQ(oneFramePerFile->isChecked(), expected.isChecked) << expected.capabilities;
        check("Camera sub-folders")->click();
    }
    // The names of the files must differ.
    QComboBox* const timestamp = box("Raw");
    EXPECT_TRUE(check("Frame Number")->isChecked());
    // Without a frame number, the timestamp has to tell the files apart, so its list leaves
    // "None". Choosing "None" again brings the frame number back.
    check("Frame Number")->click();
    EXPECT_EQ(timestamp->currentText(), "Automatic");
    choose("None");
    EXPECT_TRUE(check("Frame Number")->isChecked());

    fakeExportFilter.results["qvOpenExportFilter"] = 0;
    pane.reset();
    // Built without makePane(), so neither signals are connected nor is an estimate awaited.
    pane = std::make_unique<ExportWidget>(&locator());
    EXPECT_EQ(startButton()->toolTip(), "Not ready for export\nNo format selected");
    EXPECT_FALSE(check("Show Configuration Dialog on Export")->isEnabled());
}

TEST_F(ExportWidgetTest, ExportsTheSelectedTimeRange) {
    // In the initial mode the request has no time limits.
    EXPECT_EQ(range(), std::pair(-1, -1));
    ASSERT_TRUE(locator().setRange(RecordedFrames::timeOf(10), RecordedFrames::timeOf(90)));
    ASSERT_TRUE(locator().setCurrentTime(RecordedFrames::timeOf(20), true));
    choose("Entire Timeline");
    EXPECT_EQ(range(), std::pair(10, 90));
    choose("Timeline Current Time (One Frame)");
    EXPECT_EQ(range(), std::pair(20, 20));
    // One frame of each stream is 16 bytes, which rounds to 0.0 KB.
    EXPECT_TRUE(waitFor([this] { return field("Required") == "0.0 KB"; }));
    // The list offers this item only while the timeline has a selection.
    EXPECT_EQ(box("Timeline Selection"), nullptr);
    ASSERT_TRUE(locator().setSelection(RecordedFrames::timeOf(30), RecordedFrames::timeOf(40)));
    choose("Timeline Selection");
    EXPECT_EQ(range(), std::pair(30, 40));

    // A custom range starts as the range that was selected before.
    choose("Custom Range");
    EXPECT_EQ(range(), std::pair(30, 40));
    // "Set" takes the current time, frame 20, as the start; "Timeline Stop" takes the end of the
    // timeline range, frame 90.
    button<QPushButton>("Set")->click();
    check("Timeline Stop")->click();
    EXPECT_EQ(range(), std::pair(20, 90));

    // If an end of a custom range isn't within the recording, it is replaced with the recording's start or
    // end.
    choose("Entire Recording");
    // Coming from the entire recording, the custom range gets real limits, frames 0 and 100,
    // instead of unset ones.
    choose("Custom Range");
    EXPECT_EQ(range(), std::pair(0, 100));
    // This recording has frames 50 to 349. The start, 0, is outside and moves to 50; the end, 100,
    // is inside and stays.
    open("Another", 50, 300);
    EXPECT_EQ(range(), std::pair(50, 100));
    // Here both ends, 50 and 100, lie before the recording's frames 1000 to 1009 and are replaced.
    open("Third", 1000, 10);
    EXPECT_EQ(range(), std::pair(1000, 1009));
    Application::Settings settings = theApplication->settings();
    settings.UseRelativeTime = true;
    settings.TimestampPrecision = 2;
    theApplication->setSettings(settings);
    // The range ends 9 frame distances after the start of the recording, which is shown as 0.09
    // seconds. The text is in a label, which button() finds too.
    EXPECT_NE(button<QLabel>("00:00:00.09"), nullptr);

    ASSERT_TRUE(locator().setSelection(RecordedFrames::timeOf(1001), RecordedFrames::timeOf(1002)));
    choose("Timeline Selection");
    // Without the selection, the mode that depended on it can't stay: the limits are unset again
    // and the item disappears.
    locator().clearSelection();
    EXPECT_EQ(range(), std::pair(-1, -1));
    EXPECT_EQ(box("Timeline Selection"), nullptr);
}

TEST_F(ExportWidgetTest, ExplainsWhyTheSpaceCannotBeDetermined) {
    const auto statusOf = [this] {
        // The status icon is the label with a picture; its tooltip holds the explanation. An empty
        // string means that no icon is shown.
        for (const QLabel* label : pane->findChildren<QLabel*>())
            if (!label->pixmap(Qt::ReturnByValue).isNull())
                return label->toolTip().toStdString();
        return std::string();
    };
    EXPECT_THAT(statusOf(), HasSubstr("sufficient free space"));
    EXPECT_NE(field("Available"), "N/A");
    fakeExportFilter.results["canCalculateRequiredSpace"] = false;
    // The changed result takes effect with a new estimate, which this choice starts.
    choose("Entire Timeline");
    EXPECT_EQ(field("Required"), "N/A");
    EXPECT_EQ(pane->findChild<QLineEdit*>("Required")->toolTip(),
              "Cannot calculate required space!\n"
              "The selected format cannot calculate required space");
    EXPECT_EQ(statusOf(), "The space required for the export could not be determined");
    // An unknown size doesn't prevent an export.
    EXPECT_TRUE(startButton()->isEnabled());
    chooseFolder("/proc"); // has a capacity of 0 bytes
    EXPECT_EQ(field("Available"), "N/A");
    EXPECT_EQ(statusOf(), "The free space available for the export could not be determined");
}

TEST_F(ExportWidgetTest, UpdatesTheFreeSpaceOnceTheDriveResponds) {
    const auto reason = [this] { return pane->findChild<QLineEdit*>("Available")->toolTip().toStdString(); };
    const QTemporaryDir mountPoint;
    // Declared after the folder, so the drive is unmounted before the folder is removed. The
    // optional allows the test to end the mount earlier.
    std::optional<UnresponsiveMount> drive(mountPoint.path());
    if (!drive->isMounted)
        GTEST_SKIP() << "Only root can mount a drive.";
    chooseFolder(mountPoint.path());
    EXPECT_EQ(field("Available"), "N/A");
    // The pane gives up waiting for the drive instead of blocking, and names the reason in the
    // tooltip.
    EXPECT_THAT(reason(), HasSubstr("timed out"));
    // This ends the pending query with an error.
    drive.reset();
    // The late answer has to replace the tooltip without any action by the user.
    EXPECT_TRUE(waitFor([&] { return reason().find("timed out") == std::string::npos; }));
}

TEST_F(ExportWidgetTest, ExportsWithTheChosenSettingsAndStoresThem) {
    // The folder doesn't exist yet; the export has to create it together with its parent.
    chooseFolder(folder.filePath("new/folder"));
    choose("Custom Range");
    EXPECT_EQ(exportAll(), "Export complete!\n\nWould you like to open the export directory?|" +
                               folder.filePath("new/folder").toStdString());
    // The custom range starts as the entire recording, and both of its ends are exported: frames 0
    // to 100 are 101 frames.
    EXPECT_EQ(fakeExportFilter.frames[0].size(), 101u);
    EXPECT_EQ(fakeExportFilter.frames[1].size(), 101u);

    check("Camera sub-folders")->click();
    choose("Raw");
    EXPECT_EQ(program.stored("Export/Format"), "fake export filter");
    EXPECT_EQ(program.stored("Export/Folder"), folder.filePath("new/folder"));
    EXPECT_EQ(program.stored("Export/CreateCameraFolders").toBool(), true);
    EXPECT_EQ(program.stored("Export/AddTimestamp").toInt(), ExportSettings::Raw);
}

TEST_F(ExportWidgetTest, ShowsRestoredDefaultSettings) {
    chooseFolder(folder.filePath("chosen"));
    check("Camera sub-folders")->click();
    Application::Settings settings = theApplication->settings();
    settings.Export = {};
    theApplication->setSettings(settings);
    // The open pane has to take over the new settings; it isn't built again here.
    EXPECT_EQ(pane->exportSettings()->folder, Application::directory(Application::Export));
    EXPECT_FALSE(check("Camera sub-folders")->isChecked());
    // Changing another setting doesn't bring the old ones back.
    choose("Raw");
    // The choice stores the pane's settings. If the pane had kept the old folder, it would be
    // written back here.
    EXPECT_EQ(theApplication->exportSettings().Folder, Application::directory(Application::Export));
}

TEST_F(ExportWidgetTest, ReportsSuccessOnlyForCompletedExports) {
    chooseFolder(folder.path());
    fakeExportFilter.results["writeFrame"] = false;
    EXPECT_EQ(exportAll(), "Export failed!\n\nCheck the log for more details.");
    EXPECT_EQ(program.questions.complaints.size(), 1);
    fakeExportFilter.results.clear();

    // With 20 milliseconds per frame, a stream of 101 frames takes at least 2 seconds, enough time
    // to click "Cancel Export".
    fakeExportFilter.onCall = [](const std::string& call) {
        if (call.starts_with("writeFrame"))
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
    };
    fakeExportFilter.results["capabilities"] = Lumetra::ExportFilter::MultipleFramesPerFile;
    // The failed attempt above may have left entries, and the checks below count the frames of
    // this run.
    fakeExportFilter.frames.clear();
    program.questions.shownTexts.clear();
    startButton()->click();
    ASSERT_TRUE(waitFor([this] { return startButton()->text() == "Cancel Export"; }));
    startButton()->click();
    EXPECT_EQ(startButton()->text(), "Canceling Export...");
    EXPECT_FALSE(startButton()->isEnabled());
    ASSERT_TRUE(waitFor([this] { return startButton()->text() == "Start Export"; }));
    // A canceled export ends without a message, neither of success nor of failure.
    EXPECT_THAT(program.questions.shownTexts, IsEmpty());
    EXPECT_LT(fakeExportFilter.frames[0].size(), 101u);
    // Uses count(), because the index operator would create the entry whose absence is checked.
    EXPECT_EQ(fakeExportFilter.frames.count(1), 0u) << "the second camera had its turn";
    fakeExportFilter.onCall = nullptr;

    chooseFolder("/proc/none");
    EXPECT_EQ(exportAll(), "The destination folder \"/proc/none\" can't be created.");
    // The complaints add up over the test: one for the failed export and one for this folder. The
    // canceled export added none.
    EXPECT_EQ(program.questions.complaints.size(), 2);
}

/// The user double-clicks the button, or presses the space bar to wake up the screen.
TEST_F(ExportWidgetTest, DoesNotCancelOnADoubleClickOrStraySpaceKey) {
    chooseFolder(folder.path());
    pane->show();
    pane->activateWindow();
    std::atomic<bool> isHeld = true;
    // Stops the export at its first frame, so it is certainly still running when the second click
    // and the space key arrive.
    fakeExportFilter.onCall = [&](const std::string& call) {
        if (call.starts_with("writeFrame"))
            isHeld.wait(true);
    };
    // Repeats the export with the focus on each control that the Tab key can reach, since the
    // focus decides where the space key goes.
    for (QWidget* control : pane->findChildren<QWidget*>()) {
        if (!control->isVisible() || !control->isEnabled() || !(control->focusPolicy() & Qt::TabFocus) ||
            control == startButton())
            continue;
        control->setFocus();
        program.questions.shownTexts.clear();
        isHeld = true;
        doubleClick(*startButton());
        // Also matches "Canceling Export...", so the proof that nothing was canceled is the
        // completion message at the end of the round.
        EXPECT_TRUE(waitFor([this] { return startButton()->text().startsWith("Cancel"); }));
        QTest::keyClick(pane->focusWidget() ? pane->focusWidget() : pane.get(), Qt::Key_Space);
        // The value has to change before the notification, because a woken thread checks it again
        // and would go back to waiting.
        isHeld = false;
        isHeld.notify_all();
        EXPECT_TRUE(waitFor([this] { return startButton()->text() == "Start Export"; }));
        EXPECT_THAT(program.questions.shownTexts.join('|').toStdString(), HasSubstr("Export complete!"))
            << control->toolTip().toStdString();
    }
    // The function refers to the local `isHeld`, and the filter outlives this test.
    fakeExportFilter.onCall = nullptr;
}

TEST_F(ExportWidgetTest, StartsWithoutWaitingForTheSpaceEstimate) {
    chooseFolder(folder.path());
    reader->hold(true);
    // Starts a new estimate, which then stops in frameNumberAtTime() because the reader is held.
    choose("Entire Timeline");
    EXPECT_EQ(startButton()->toolTip(), "Not ready for export\nUpdating required space");
    // The timer needs the event loop. If the click blocked this thread until the estimate was
    // ready, the reader would never be released.
    QTimer::singleShot(100, pane.get(), [this] { reader->hold(false); });
    startButton()->click();
    EXPECT_TRUE(theApplication->operationManager()->isExporting(0));
    EXPECT_TRUE(waitFor([this] { return !program.questions.shownTexts.isEmpty(); }));
    EXPECT_THAT(program.questions.shownTexts.value(0).toStdString(), StartsWith("Export complete!"));
}

TEST_F(ExportWidgetTest, ShowsTheExportProgressInTheCameraWindow) {
    chooseFolder(folder.path());
    program.control().cameras()->showAllCameras();
    CameraWindow& window = *program.control().rightPane()->videoArea()->cameraWindow(1);
    // Hold the export before its first frame, so that the window only receives the frames of this test.
    std::atomic<bool> isHeld = true;
    fakeExportFilter.onCall = [&](const std::string& call) {
        if (call.starts_with("writeFrame"))
            isHeld.wait(true);
    };
    startButton()->click();
    // The export has started but can't deliver a frame while the filter is held, so the window
    // still shows the preparation.
    ASSERT_TRUE(waitFor([&] { return window.view().message() == "Preparing to export"; }));
    // The progress counts the frame that has just arrived: frame 0 is 1 of 101, or 1.0%, and frame
    // 49 is 50 of 101, or 49.5%. Frame 100 is the last one and shows the completion message.
    for (const auto& [number, message] :
         {std::pair(0, "1.0%"), std::pair(49, "49.5%"), std::pair(100, "Export complete!")}) {
        const CameraFrame::Handle frame(
            new CameraFrame(CameraFrame::Export, reader->readFrame(0, std::uint64_t(number)), 1));
        // The window may turn down a frame, so the same frame is offered until it is accepted.
        EXPECT_TRUE(waitFor([&] { return window.notifyFrame(frame); }));
        QCoreApplication::processEvents();
        EXPECT_THAT(window.view().message().toStdString(), EndsWith(message));
    }
    isHeld = false;
    isHeld.notify_all();
    // The export must have ended before the function and the local `isHeld` go away, as the filter
    // still calls it until then.
    EXPECT_TRUE(waitFor([this] { return !program.questions.shownTexts.isEmpty(); }));
    fakeExportFilter.onCall = nullptr;
}
