/*
 * Tests the pane at the bottom of the main window: the large buttons, the shortcuts, the clocks
 * and status icon, and the list of recordings, plus the class that estimates the remaining time.
 * The fixtures run the whole program. Clicks and keys go in through the widgets, and results are
 * read from the operation manager, the recordings manager or the widgets. Recordings are written
 * by a fake export filter on other threads, so tests wait for the start or end of an operation
 * with waitFor(), and call processEvents() before they look at widgets that are updated later.
 */
#include "application/shell/bottom_pane.h"

#include "application/cameras/camera_driver_widget.h"
#include "application/cameras/video_area.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/recordings/time_clock.h"
#include "application/shell/left_pane.h"
#include "application/shell/record_page.h"
#include "application/shell/remaining_time.h"
#include "application/shell/right_pane.h"
#include "application/shell/status_icon.h"
#include "common/data/video_data_type.h"
#include "tests/application/recordings/played_recording.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/modules/fake_modules.h"
#include "tests/mouse_input.h"
#include "tests/print_qt.h"
#include "tests/unresponsive_mount.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QToolBar>

using namespace Ostrel;
using namespace testing;

namespace {

// Gives access to the running program and finds the controls of the pane by what the user sees of
// them. Each lookup throws if nothing fits, so a renamed control fails the test with a message.
class BottomPaneTest : public Test {
protected:
    static void change(const std::function<void(Application::Settings&)>& change) {
        Application::Settings settings = theApplication->settings();
        change(settings);
        theApplication->setSettings(settings);
    }
    // Searches the whole window and compares just the beginning of the tool tip, so "Pause" also
    // finds a button whose tip goes on to explain more.
    QPushButton& button(const QString& toolTip) const {
        for (QPushButton* button : program.control().findChildren<QPushButton*>())
            if (button->toolTip().startsWith(toolTip))
                return *button;
        throw std::runtime_error("no button");
    }
    /// Returns the large buttons that can be clicked.
    QStringList usable() const {
        // The names double as tool tips for the lookup. A button counts if it is both enabled and
        // not hidden, so the result follows the state of the program, such as "Pause" and "Stop"
        // during a recording.
        QStringList names;
        for (const char* name : {"Record", "Pause", "Review", "Stop"})
            if (button(name).isEnabled() && !button(name).isHidden())
                names += name;
        return names;
    }
    QAction& action(const QString& text) const {
        for (QToolBar* toolBar : pane.findChildren<QToolBar*>())
            for (QAction* action : toolBar->actions())
                if (action->text() == text)
                    return *action;
        throw std::runtime_error("no action");
    }
    QComboBox& list(const QString& toolTip) const {
        for (QComboBox* box : pane.findChildren<QComboBox*>())
            if (box->toolTip() == toolTip)
                return *box;
        throw std::runtime_error("no list");
    }
    QStringList listed() const {
        QStringList texts;
        // The texts are in the order of the list and include the first entry, which stands for no
        // recording.
        for (int item = 0; item < list("Selected Recording").count(); ++item)
            texts += list("Selected Recording").itemText(item);
        return texts;
    }
    // Sends Ctrl and the key to the main window itself, whichever control has the focus.
    void press(int key) { QTest::keyClick(&program.control(), Qt::Key(key), Qt::ControlModifier); }

    // Has to stay the first member: the pane and both managers below are references into the
    // program and are taken while the fixture is constructed.
    RunningProgram program;
    BottomPane& pane = *program.control().bottomPane();
    RecordingsManager& recordings = *theApplication->recordingsManager();
    OperationManager& operations = *theApplication->operationManager();
};

/// Has three cameras that deliver 100 frames per second, and a recording format.
class RecordingPaneTest : public BottomPaneTest {
protected:
    RecordingPaneTest() {
        // The fake filter is one global object that tests modify, so it is reset before it is used
        // here. The program of the base class is already running at this point.
        fakeExportFilter.reset();
        change([this](Application::Settings& settings) {
            settings.Record.FileSinkSettings = {{"fake export filter", folder.path(), 0, false, false}};
            settings.Record.MemoryLimit = 100; // other programs may use a lot of memory
        });
        for (const char* name : {"A", "B", "C"}) {
            // The format and the period are set before the camera is added, so the camera starts
            // with them. The keys are stored in the order A, B, C, and tests refer to them by
            // index.
            fakeCamera(name).setFormat(RecordedFrames::dataType());
            fakeCamera(name).period = std::chrono::milliseconds(10);
            keys.push_back(program.addCamera(name));
        }
        program.control().cameras()->selectAllCameras();
        // Lets the pane react to the new cameras, so that each test starts with a usable Record
        // button.
        QCoreApplication::processEvents();
    }
    QWidget& clock(const QString& toolTip) const {
        for (QWidget* widget : pane.findChildren<QWidget*>())
            if (widget->toolTip() == toolTip)
                return *widget;
        throw std::runtime_error("no clock");
    }
    QString status() const {
        for (const QLabel* label : pane.findChildren<QLabel*>())
            if (dynamic_cast<const StatusIcon*>(label))
                return label->toolTip();
        // Differs from the empty tool tip that the icon has when nothing is recorded, so a missing
        // icon can't pass for an idle one.
        return "no icon";
    }

    const QTemporaryDir folder;
    std::vector<CameraKey> keys;
};

} // namespace

TEST_F(RecordingPaneTest, HandlesShortcutsWhereverTheFocusIs) {
    QComboBox choice;
    QLineEdit field("text");
    QListWidget list;
    list.addItems({"one", "two"});
    list.setSelectionMode(QListWidget::ExtendedSelection);
    for (QWidget* control : std::initializer_list<QWidget*>{&choice, &field, &list}) {
        // The pane becomes the parent, so keys that a control doesn't use travel up to the window.
        // The controls are local and are destroyed before the pane, so it never deletes them.
        control->setParent(&pane);
        EXPECT_TRUE(waitFor([this] { return button("Record").isEnabled(); }));
        QTest::keyClick(control, Qt::Key_R, Qt::ControlModifier);
        EXPECT_TRUE(operations.isRecording(0));
        QTest::keyClick(control, Qt::Key_S, Qt::ControlModifier);
        // Stopping takes effect later, since frames may still have to be written. The next pass
        // waits for the Record button for the same reason.
        EXPECT_TRUE(waitFor([&] { return !operations.isRecording(0); }));
        QTest::keyClick(control, Qt::Key_U, Qt::ControlModifier);
    }
    // Text fields keep their editing keys, and a list selects all its items if it can.
    for (QWidget* control : std::initializer_list<QWidget*>{&field, &list})
        QTest::keyClick(control, Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(field.selectedText(), "text");
    EXPECT_EQ(list.selectedItems().size(), 2);
    // Ctrl+A is also the shortcut for the settings page. As the field and the list used the key
    // themselves, the page must not have been opened.
    EXPECT_EQ(program.control().rightPane()->settingsViewer(), nullptr);
    // A list with single selection has no use for Ctrl+A, so the key now reaches the window and
    // opens the settings.
    list.setSelectionMode(QListWidget::SingleSelection);
    QTest::keyClick(&list, Qt::Key_A, Qt::ControlModifier);
    EXPECT_NE(program.control().rightPane()->settingsViewer(), nullptr);
}

TEST_F(RecordingPaneTest, AppliesATypedCameraNameBeforeRecording) {
    const CameraHandle camera = theApplication->cameraManager()->camera(keys[0]);
    QLineEdit field(&pane);
    field.show();
    // The name is applied when editing ends, not with each key. Ctrl+R on its own doesn't end it,
    // as the focus stays where it is.
    QObject::connect(&field, &QLineEdit::editingFinished, [&] { camera->setName(field.text()); });
    program.control().activateWindow();
    field.setFocus();
    QTest::keyClicks(&field, "Front");
    EXPECT_EQ(camera->name(), "A");
    QTest::keyClick(&field, Qt::Key_R, Qt::ControlModifier);
    EXPECT_TRUE(operations.isRecording(0));
    // The shortcut has to finish the edit before it starts the recording, or the recording would
    // begin under the old name "A".
    EXPECT_EQ(camera->name(), "Front");
}

TEST_F(RecordingPaneTest, ExplainsWhyACameraCannotBeConfigured) {
    CameraDriverWidget driver(theApplication->cameraManager()->camera(keys[0]));
    // The widget stands alone here, outside the window, and follows the recording state only after
    // its signals are connected.
    driver.connectSignals();
    const auto buttons = driver.findChildren<QPushButton*>();
    const auto configure = std::ranges::find(buttons, "Config...", &QPushButton::text);
    ASSERT_NE(configure, buttons.end());
    EXPECT_EQ((*configure)->toolTip(), "Show camera configuration");
    press(Qt::Key_R);
    // No events are processed after the shortcut, so the button has to be disabled as soon as the
    // recording begins, not at the next update.
    EXPECT_FALSE((*configure)->isEnabled());
    EXPECT_EQ((*configure)->toolTip(), "Stop the recording to configure this camera");
}

TEST_F(RecordingPaneTest, RecordsPausesAndStops) {
    EXPECT_THAT(usable(), ElementsAre("Record"));
    program.control().cameras()->deselectAllCameras();
    EXPECT_THAT(usable(), IsEmpty());
    // Without a selected camera there is nothing to record, and the shortcut must obey this just
    // like the button.
    press(Qt::Key_R);
    EXPECT_FALSE(operations.isRecording(0));
    program.control().cameras()->selectAllCameras();
    // All cameras are selected again, so it is the log page alone that makes the buttons unusable.
    program.control().rightPane()->setPage(RightPane::Log);
    EXPECT_THAT(usable(), IsEmpty());
    program.control().rightPane()->setPage(RightPane::Video);

    // Set before the recording starts, so that the pane offers the button for event markers during
    // it.
    fakeExportFilter.results["supportsEventMarkers"] = 1;
    button("Record").click();
    QCoreApplication::processEvents();
    EXPECT_THAT(usable(), ElementsAre("Pause", "Stop"));
    EXPECT_TRUE(button("Mark an event").isVisible());
    EXPECT_EQ(status(), "All active cameras are recording");

    const auto& pause = button("Pause");
    // The pause applies to selected cameras. With C deselected, Ctrl+T pauses A and B while C goes
    // on, hence 2 paused and 1 recording.
    program.control().cameras()->deselectCamera(keys[2]);
    press(Qt::Key_T);
    QCoreApplication::processEvents();
    EXPECT_EQ(status(), "Total cameras paused: [2]\nTotal cameras recording: [1]");
    EXPECT_TRUE(pause.isChecked());
    // The keys are held down.
    QTest::simulateEvent(&program.control(), true, Qt::Key_T, Qt::ControlModifier, {}, true, -1);
    // The repeated press must not toggle the pause again, or holding the keys would switch it on
    // and off.
    EXPECT_TRUE(pause.isChecked());
    program.control().cameras()->selectCamera(keys[2], true);
    // A and B are still paused, and C has to join them. If both halves of the double click
    // counted, the second would undo the first.
    doubleClick(button("Pause"));
    QCoreApplication::processEvents();
    EXPECT_EQ(status(), "All active cameras are paused");
    EXPECT_TRUE(pause.isChecked());
    program.control().cameras()->selectAllCameras();
    press(Qt::Key_T);
    QCoreApplication::processEvents();
    EXPECT_EQ(status(), "All active cameras are recording");
    EXPECT_FALSE(pause.isChecked());

    // Stopping a paused recording also ends the pause.
    press(Qt::Key_T);
    press(Qt::Key_S);
    // The recording ends when the last frame is written, not when the key is pressed, so the idle
    // state can be checked only after this wait.
    ASSERT_TRUE(waitFor([this] { return !operations.isRecording(0); }));
    QCoreApplication::processEvents();
    EXPECT_EQ(status(), "");
    EXPECT_FALSE(pause.isChecked());
    EXPECT_THAT(usable(), ElementsAre("Record"));
    EXPECT_TRUE(button("Display review perspective").isEnabled());
}

TEST_F(RecordingPaneTest, ShowsTheStartTimeUntilTheLastFrameIsWritten) {
    // The clock is compared as a picture. The one taken before the recording shows what an empty
    // clock looks like.
    const auto startClock = [this] { return clock("Record start time").grab().toImage(); };
    const QImage empty = startClock();
    // The filter is called on another thread while the test changes and reads these flags, so they
    // have to be atomic.
    std::atomic<bool> isSlow = true, isWriting = false;
    fakeExportFilter.onCall = [&](const std::string& call) {
        isWriting = isWriting || call.starts_with("writeFrame");
        // Calls before the first writeFrame pass freely, so the recording can start. From that
        // frame on, each call is held until isSlow is cleared, which keeps the recording from
        // ending.
        while (isSlow && isWriting)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    };
    button("Record").click();
    QCoreApplication::processEvents();
    const QImage recording = startClock();
    EXPECT_NE(recording, empty);
    ASSERT_TRUE(waitFor([&] { return isWriting.load(); }));
    press(Qt::Key_S);
    QCoreApplication::processEvents();
    // A stop is requested, but a frame is still held in the filter. The recording counts as
    // running and the clock keeps its start time.
    EXPECT_TRUE(operations.isRecording(0));
    EXPECT_EQ(startClock(), recording);
    isSlow = false;
    ASSERT_TRUE(waitFor([this] { return !operations.isRecording(0); }));
    QCoreApplication::processEvents();
    EXPECT_EQ(startClock(), empty);
    // The function refers to local variables of this test, so it must not stay in the global
    // filter after they are gone.
    fakeExportFilter.onCall = nullptr;
}

TEST_F(RecordingPaneTest, LimitsRemainingTimeToTheRecordingDuration) {
    // Returns the number of seconds that the clock shows, or 0 if it isn't between 1 and 99.
    const auto seconds = [this](const char* label, const QString& toolTip) {
        QWidget& shown = clock(toolTip);
        // Draws a second clock with the same label, parent and size, so that its picture is
        // identical once it shows the same number. The loop then tries 1 to 99 until the pictures
        // match.
        TimeClock expected(label, {}, shown.parentWidget());
        expected.resize(shown.size());
        for (int seconds = 1; seconds < 100; ++seconds) {
            expected.setSeconds(std::uint64_t(seconds));
            if (shown.grab().toImage() == expected.grab().toImage())
                return seconds;
        }
        return 0;
    };
    for (const bool isRestarted : {false, true}) {
        change([&](Application::Settings& settings) {
            settings.Record.RecordDurationSeconds = 100;
            settings.Record.AutoRestartRecording = isRestarted;
        });
        // In the second pass, the button is enabled again only after the first recording has fully
        // ended.
        ASSERT_TRUE(waitFor([this] { return button("Record").isEnabled(); }));
        press(Qt::Key_R);
        QCoreApplication::processEvents();
        int elapsed = 0;
        ASSERT_TRUE(waitFor([&] { return (elapsed = seconds("Elapsed", "Elapsed record time")) > 0; }));
        // With a duration of 100 seconds, 1 elapsed second leaves 99. A recording that restarts
        // itself doesn't end after that time, so its remaining time must not follow this sum.
        EXPECT_EQ(seconds("Remaining", "Estimated remaining record time") == 100 - elapsed, !isRestarted);
        press(Qt::Key_S);
        ASSERT_TRUE(waitFor([this] { return !operations.isRecording(0); }));
    }
}

TEST_F(RecordingPaneTest, IgnoresPageShortcutsDuringARecording) {
    const RightPane& pages = *program.control().rightPane();
    button("Record").click();
    QCoreApplication::processEvents();
    ASSERT_TRUE(operations.isRecording(0));
    press(Qt::Key_A);
    press(Qt::Key_J);
    // No viewer was created and the video is still in view, so both shortcuts were ignored instead
    // of being carried out after the recording.
    EXPECT_EQ(pages.settingsViewer(), nullptr);
    EXPECT_TRUE(theApplication->isRecordPerspective());
    EXPECT_TRUE(pages.videoArea()->isVisible());
}

TEST_F(RecordingPaneTest, LeavesTheLogPageWhenTheRecordingIsOpenedForReview) {
    change([](Application::Settings& settings) { settings.Record.OpenForReview = true; });
    // The recording can be opened for review only if it has files and its format supports review,
    // so the fake filter has to provide both.
    fakeExportFilter.makesFiles = true;
    fakeExportFilter.results["supportsReview"] = 1;
    button("Record").click();
    ASSERT_TRUE(waitFor([] {
        // The recording threads add frames while the test polls, so the list is read under the
        // lock of the filter.
        const std::lock_guard lock(fakeExportFilter.mutex);
        return !fakeExportFilter.frames.empty();
    }));
    program.control().rightPane()->setPage(RightPane::Log);
    // The log page disables the left pane. The end of the test checks that the switch to review
    // enables it again.
    EXPECT_FALSE(program.control().leftPane()->isEnabled());
    operations.stop(true);
    ASSERT_TRUE(waitFor([] { return theApplication->isReviewPerspective(); }));
    EXPECT_TRUE(program.control().rightPane()->videoArea()->isVisible());
    EXPECT_TRUE(program.control().leftPane()->isEnabled());
}

TEST_F(BottomPaneTest, DoesNotBlockOnAnUnresponsiveDrive) {
    const QTemporaryDir folder;
    change([&](Application::Settings& settings) {
        settings.Record.FileSinkSettings = {{"fake export filter", folder.path(), 0, false, false}};
    });
    // The folder is put into the settings while it still responds. The mount is declared after the
    // folder and before the page, so the page goes first, then the mount, then the folder.
    const UnresponsiveMount mount(folder.path());
    if (!mount.isMounted)
        GTEST_SKIP() << "Only root can mount a drive.";
    // If the page waited for the drive, the test would never end.
    RecordPage page(&program.control());
    page.setWatching(true);
    QCoreApplication::processEvents();
}

TEST_F(BottomPaneTest, DeletedCamerasCannotBeRecorded) {
    const CameraKey camera = program.addCamera("A");
    QCoreApplication::processEvents();
    ASSERT_THAT(usable(), ElementsAre("Record"));
    program.cameras().deleteCameras({camera});
    EXPECT_THAT(usable(), IsEmpty());
    // The deleted camera must also leave the stored selection, or the next start would look for a
    // camera that no longer exists.
    EXPECT_EQ(RunningProgram::stored("Windows/1/Selected_Cameras/size").toInt(), 0);
}

TEST_F(BottomPaneTest, ListsRecordingsAndOpensTheSelectedOne) {
    theApplication->setPerspective(Application::ReviewPerspective, false);
    for (const char* name : {"2026-01", "2026-03", "2026-02"})
        recordings.addRecording(name, PlayedRecording::create(name, 10));
    // A new recording is inserted at the top, below the entry for no recording, so the list is in
    // reverse order of adding: 02, 03, 01.
    EXPECT_THAT(listed(), ElementsAre("No Selected Recording", "2026-02", "2026-03", "2026-01"));
    // This signal rebuilds the whole list, which then is sorted by name from the latest to the
    // earliest.
    emit recordings.sigRecordingMapChanged();
    EXPECT_THAT(listed(), ElementsAre("No Selected Recording", "2026-03", "2026-02", "2026-01"));
    EXPECT_THAT(usable(), IsEmpty());
    EXPECT_FALSE(action("Delete").isEnabled());

    QComboBox& box = list("Selected Recording");
    EXPECT_FALSE(takesWheel(box) || takesWheel(list("Filter recordings by review directory")));
    const auto choose = [&](int item) {
        // Setting the index from code doesn't emit activated(), so the choice of a user is
        // completed by hand.
        box.setCurrentIndex(item);
        emit box.activated(item);
    };
    choose(2);
    EXPECT_EQ(recordings.activeRecordingKey(), "2026-02");
    EXPECT_THAT(usable(), ElementsAre("Review"));
    recordings.openRecording("2026-01");
    // The recording was opened by the manager and not through the list, so the list has to follow.
    EXPECT_EQ(box.currentText(), "2026-01");
    // A recording that doesn't exist
    const QStringList before = listed();
    emit recordings.sigRecordingAdded("lost");
    EXPECT_EQ(listed(), before);
    // If a recording can't be opened, it isn't selected.
    recordings.recordingInfo("2026-03")->path = "/nowhere";
    choose(1);
    // Entry 1 is "2026-03", whose path was just made invalid. The list goes back to its first
    // entry, so it never names a recording that isn't open.
    EXPECT_EQ(box.currentText(), "No Selected Recording");
    EXPECT_THAT(usable(), IsEmpty());
    // Opens "2026-01" and then picks the first entry, which closes it again.
    choose(3);
    choose(0);
    EXPECT_EQ(recordings.activeRecordingKey(), "");
}

TEST_F(BottomPaneTest, OpensTheNextRecordingAfterDeletingOne) {
    const QTemporaryDir folder;
    theApplication->setPerspective(Application::ReviewPerspective, false);
    for (const char* name : {"a", "b", "c"}) {
        const auto info = PlayedRecording::create(name, 10);
        info->path = folder.filePath(QString(name) + ".vl");
        // Opening the file for writing creates it, so that each recording has a real file to
        // delete.
        ASSERT_TRUE(QFile(info->path).open(QFile::WriteOnly));
        recordings.addRecording(name, info);
    }
    recordings.openRecording("b");
    // The answer to the question decides: a refusal keeps the recording, and it stays open.
    program.questions.answer = false;
    action("Delete").trigger();
    EXPECT_EQ(recordings.activeRecordingKey(), "b");
    program.questions.answer = true;
    // The list holds c, b, a. Deleting b opens c, deleting c opens a, and after a nothing is left
    // to open.
    for (const char* next : {"c", "a", ""}) {
        action("Delete").trigger();
        EXPECT_EQ(recordings.activeRecordingKey(), next);
    }
    EXPECT_THAT(listed(), ElementsAre("No Selected Recording"));
    EXPECT_FALSE(action("Delete").isEnabled());
    EXPECT_EQ(program.questions.shownTexts.first(),
              "Are you absolutely sure that you want to delete recording \"b\"?\n\n" +
                  folder.filePath("b.vl"));
}

TEST_F(BottomPaneTest, KeepsReviewOptionsInSyncWithTheSettings) {
    action("Loop").trigger();
    action("Restart").trigger();
    action("Real-Time").trigger();
    const Application::ReviewSettings review = theApplication->reviewSettings();
    EXPECT_TRUE(review.Continuous && review.StartFromBeginning);
    EXPECT_EQ(review.Mode, Application::ReviewSettings::RealTime);
    // The options were stored by the buttons above. Now the settings change from outside, and the
    // buttons have to follow.
    change([](Application::Settings& settings) { settings.Review = {}; });
    for (const char* option : {"Loop", "Restart", "Real-Time"})
        EXPECT_FALSE(action(option).isChecked()) << option;
}

TEST(RemainingTime, IsEstimatedFromDecreasingFreeSpace) {
    // Times are made up instead of measured, so the expected numbers of seconds are exact.
    const auto at = [](int seconds) {
        return RemainingTime::Clock::time_point(std::chrono::seconds(100 + seconds));
    };
    RemainingTime remaining;
    remaining.addSample(5000, 0, at(0));
    // Measuring starts from the latest sample: 5000 free at second 0. There is no estimate until
    // the free space has shrunk.
    remaining.begin();
    EXPECT_EQ(remaining.seconds(), std::nullopt);
    remaining.addSample(5000, 0, at(1));
    EXPECT_EQ(remaining.seconds(), std::nullopt);
    remaining.addSample(4000, 0, at(2));
    // 1000 were used in the 2 seconds since the start, so 500 per second, and 4000 / 500 = 8.
    EXPECT_EQ(remaining.seconds(), 8);
    // Another program frees more space than was used.
    remaining.addSample(9000, 0, at(3));
    // With more free space than at the start, no rate can be derived, so there is no estimate
    // until measuring begins anew.
    EXPECT_EQ(remaining.seconds(), std::nullopt);
    remaining.begin();
    remaining.addSample(8000, 0, at(4));
    // Measured from 9000 at second 3: 1000 per second, and 8000 / 1000 = 8.
    EXPECT_EQ(remaining.seconds(), 8);
    // The format leaves some space unused.
    remaining.begin();
    remaining.addSample(7000, 0, at(5));
    remaining.addSample(6000, 0, at(6));
    // 2000 were used in 2 seconds, so the remaining 6000 last for 6 seconds.
    EXPECT_EQ(remaining.seconds(), 6);
    // The drive has more free space than one file can use.
    remaining.begin();
    remaining.addSample(5000, 0, at(7), 3500);
    // The file may grow to 3500 and has used 1000. The other 2500 last 2.5 seconds, cut to 2,
    // while the drive alone would last 5.
    EXPECT_EQ(remaining.seconds(), 2);
}
