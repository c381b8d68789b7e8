/*
 * Runs the program inside the test process and checks which cameras its video windows show, what
 * they store, where they open and which messages their status bars display. `RunningProgram`
 * removes the old configuration unless it is given `true`, so tests of stored state run two
 * programs in succession, the second of which reads what the first has left. Some effects need the
 * event loop, and these are polled with a time limit. The signals of the operation manager are
 * emitted by the tests themselves, in place of real recordings.
 */
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/status_messages.h"
#include "application/shell/right_pane.h"
#include "application/shell/video_window_settings.h"
#include "application/shell/window_status_bar.h"
#include "application/widgets/window_configuration.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_modules.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDeadlineTimer>
#include <QDir>
#include <QGuiApplication>
#include <QLabel>
#include <QScreen>

using namespace Ostrel;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(VideoWindow, KeepsItsOwnCameraOrder) {
    RunningProgram program;
    const CameraKey a = program.addCamera("A");
    const CameraKey b = program.addCamera("B");
    const CameraKey c = program.addCamera("C");
    VideoWindow::Settings settings;
    settings.control = false;
    // A window that is opened later has all cameras, too.
    VideoWindow& window = *program.windows().createWindow(settings);
    // The camera goes to the place of the other one: a, b, c becomes b, c, a. The control window
    // must keep its order, but a deleted camera disappears from the window's own order without
    // disturbing the rest.
    window.cameras()->moveCamera(a, c);
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(b, c, a));
    EXPECT_THAT(program.control().cameras()->cameraOrder(), ElementsAre(a, b, c));
    program.cameras().deleteCameras({b});
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(c, a));
}

TEST(VideoWindow, HasAllLiveCamerasIfCreatedDuringAReview) {
    RunningProgram program;
    const CameraKey a = program.addCamera("A");
    const CameraKey b = program.addCamera("B");
    const CameraKey c = program.addCamera("C");
    theApplication->setPerspective(Application::ReviewPerspective, false);
    VideoWindow::Settings settings;
    settings.control = false;
    VideoWindow& window = *program.windows().createWindow(settings);
    // The cameras are checked only after the return from the review. The move turns a, b, c into
    // b, a, c, so the window must know all three by then.
    theApplication->setPerspective(Application::RecordPerspective, false);
    window.cameras()->moveCamera(a, b);
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(b, a, c));
}

TEST(VideoWindow, StoresCameraChangesWhileOpen) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    const auto waitForVisibleCount = [&](const QString& count) {
        // The loop also ends after five seconds, so the value is compared once more to tell
        // success from a timeout.
        const QDeadlineTimer deadline(5000);
        while (program.stored("Windows/1/Visible_Cameras_Record/size") != count && !deadline.hasExpired())
            QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
        return program.stored("Windows/1/Visible_Cameras_Record/size") == count;
    };
    EXPECT_TRUE(waitForVisibleCount("1"));
    EXPECT_EQ(program.stored("Windows/1/CameraOrder/1/Key").toULongLong(), camera);
    program.control().cameras()->setCameraVisible(camera, false);
    EXPECT_TRUE(waitForVisibleCount("0"));
}

TEST(VideoWindow, ShowsStoredAndNewCamerasOnlyIfConfigured) {
    for (const bool areRetained : {true, false})
        for (const bool areNewOnesShown : {true, false}) {
            // The key is needed after the first program has ended, to recognize the camera in the
            // second one.
            CameraKey shown = 0;
            {
                // The application is a single global object, so the first program has to shut down
                // before the second one starts. The scope takes care of this.
                RunningProgram program;
                shown = program.addCamera("A");
                const CameraKey hidden = program.addCamera("B");
                program.control().cameras()->setCameraVisible(hidden, false);
                program.control().cameras()->selectCamera(shown, true);
                Application::Settings settings = theApplication->settings();
                settings.RetainCameraWindowsOnStartup = areRetained;
                settings.ShowCameraWindowOnCreation = areNewOnesShown;
                theApplication->setSettings(settings);
            }
            RunningProgram program(true);
            const std::set<CameraKey> one{shown};
            // Visibility and selection are restored independently. If the windows aren't retained,
            // no camera is visible, but "A" is still selected.
            const WindowCameras& cameras = *program.control().cameras();
            EXPECT_EQ(cameras.visibleCameras(), areRetained ? one : std::set<CameraKey>());
            EXPECT_EQ(cameras.selectedCameras(), one);
            // A new camera is selected in all four cases, whereas its visibility depends on the
            // setting.
            const CameraKey created = program.addCamera("C");
            EXPECT_EQ(cameras.isCameraVisible(created), areNewOnesShown);
            EXPECT_TRUE(cameras.isCameraSelected(created));
        }
}

TEST(VideoWindow, FitsItsStoredGeometryToTheAvailableScreen) {
    const RunningProgram program;
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    const QRect whole(QPoint(screen.left() + 20, screen.top() + 20), screen.size() / 2);
    // On a screen of 800 by 800 at the origin, a window of 400 by 400 stored at x = 4000 is
    // expected at x = 799 + 1 - 400 = 400, as `QRect::right()` is one less than the width. The
    // window of double size shrinks to 800 by 770 and starts at y = 30. A window at the very top
    // is moved down by 30, while one that starts 20 below the top stays where it is.
    const struct {
        QRect stored;
        QRect expected;
    } cases[] = {
        {whole, whole},
        {{{4000, 40}, screen.size() / 2}, {{screen.right() + 1 - screen.width() / 2, 40}, screen.size() / 2}},
        // The title bar must also be visible.
        {{{20, 20}, screen.size() * 2}, screen.adjusted(0, 30, 0, 0)},
        {{screen.topLeft(), screen.size() / 2}, {screen.topLeft() + QPoint(0, 30), screen.size() / 2}},
    };
    for (const auto& [stored, expected] : cases) {
        // Each case overwrites the value of the one before in the same window's configuration,
        // from which `load` then reads.
        WindowConfiguration(0).setValue("Last_Known_Geometry", stored);
        VideoWindow::Settings settings;
        settings.load(0);
        EXPECT_EQ(settings.geometry, expected);
    }
}

TEST(VideoWindow, StoresTheMonitorOfAMaximizedWindow) {
    const RunningProgram program;
    VideoWindow::Settings settings;
    settings.control = false;
    // As if a keyboard shortcut had moved the window to this monitor.
    settings.geometry.moveLeft(4000);
    program.windows().createWindow(settings);
    // The control window is number 1, so this one is stored as number 2. Only its centre has to be
    // on the screen; the exact geometry isn't compared.
    EXPECT_TRUE(waitFor([&] {
        const QRect stored = program.stored("Windows/2/Last_Known_Geometry").toRect();
        return QGuiApplication::primaryScreen()->availableGeometry().contains(stored.center());
    }));
}

TEST(VideoWindow, LeavesFullScreenWhenAnotherPageIsOpened) {
    const RunningProgram program;
    const CameraKey camera = program.addCamera("Left");
    VideoWindow& window = program.control();
    window.cameras()->setFullScreen(camera);
    EXPECT_TRUE(window.isFullScreen());
    window.rightPane()->setPage(RightPane::Log);
    EXPECT_FALSE(window.isFullScreen()) << "nobody would see the way back";
}

TEST(WindowStatusBar, ShowsRecordingFormatsTimeAndNewEvents) {
    RunningProgram program;
    Application::RecordSettings recording = theApplication->recordSettings();
    recording.FileSinkSettings = {{.format = "fake export filter", .destination = "/tmp"},
                                  {.format = FileSink::memoryFormat, .destination = "/tmp"}};
    theApplication->setRecordSettings(recording);
    auto& bar = *program.control().findChild<WindowStatusBar*>();
    // The labels are told apart by their tool tips. If none matches, the empty text makes the
    // comparison fail.
    const auto text = [&](const QString& toolTip) {
        for (const QLabel* label : bar.findChildren<QLabel*>())
            if (label->toolTip() == toolTip)
                return label->text();
        return QString();
    };
    EXPECT_EQ(text("Recording formats"), "fake export filter / MEMORY");
    recording.UseMemoryRecording = true;
    theApplication->setRecordSettings(recording);
    EXPECT_EQ(text("Recording formats"), "Memory: fake export filter / MEMORY");
    EXPECT_TRUE(QRegExp("\\d\\d:\\d\\d:\\d\\d").exactMatch(text("Current time")));

    const Common::Timestamp time(132223104000000000);
    emit theApplication->operationManager()->sigNewEvent("Impact", time);
    EXPECT_EQ(bar.currentMessage(), "Event \"Impact\" added at " + Application::timestampToString(time));
    // Without a name, the quotation marks are left out as well.
    emit theApplication->operationManager()->sigNewEvent({}, time);
    EXPECT_EQ(bar.currentMessage(), "Event added at " + Application::timestampToString(time));
    // The path is split into name and folder, and the home folder is shortened to "~".
    emit theApplication->operationManager()->sigRecordingSaved(QDir::homePath() + "/Videos/Recording_1");
    EXPECT_EQ(bar.currentMessage(), "Recorded \"Recording_1\" in ~/Videos");
    // The folder comes last in the message, so a name of 500 letters is cut within the folder and
    // the ellipsis follows a "v".
    emit theApplication->operationManager()->sigRecordingSaved('/' + QString(500, 'v') + "/Recording_1");
    EXPECT_TRUE(bar.currentMessage().endsWith("v…")) << "cut without a sign of it";
}

TEST(WindowStatusBar, ShowsAProblemUntilTheLogIsOpenedOrARecordingStarts) {
    RunningProgram program;
    const auto& bar = *program.control().findChild<WindowStatusBar*>();
    // Only the end of a label is compared, so text in front of the message doesn't matter.
    const auto isShown = [&](const QString& text) {
        const auto labels = bar.findChildren<QLabel*>();
        return std::any_of(labels.begin(), labels.end(),
                           [&](auto* label) { return label->text().endsWith(text); });
    };
    using Status = Application::Status;
    // Messages from the start of the program must not influence the first check.
    theApplication->clearStatus();
    theApplication->logMessage(Status::Warning, "The drive is slow.");
    EXPECT_TRUE(isShown("The drive is slow."));
    // The blank line in this message is expected as a single space in the bar. The warning that
    // follows must not replace the more severe error.
    theApplication->logMessage(Status::Error, "Recording has failed.\n\nThe drive is full.");
    theApplication->logMessage(Status::Warning, "Nothing has been recorded.");
    emit theApplication->operationManager()->sigRecordingSaved("/Videos/Recording_1");
    // A temporary message of a QStatusBar covers its normal widgets, so the news of a saved
    // recording is held back while a problem is shown.
    EXPECT_EQ(bar.currentMessage(), "");
    EXPECT_TRUE(isShown("Recording has failed. The drive is full."));
    // A warning doesn't replace the error right away, so this logs it again in each round until it
    // appears.
    const auto isNews = [&] {
        theApplication->logMessage(Status::Warning, "The camera sends frames again.");
        return isShown("The camera sends frames again.");
    };
    EXPECT_TRUE(waitFor(isNews));
    // If a recording can't be opened, the error is shown until another one is opened, which dismisses it.
    RecordingsManager& recordings = *theApplication->recordingsManager();
    // The recording has a reader but no file, so opening it fails because of the path.
    const auto missing = boost::make_shared<RecordingInfo>();
    missing->name = "gone";
    missing->path = "/Videos/gone.vl";
    missing->reader = recordings.readerFor({.format = "fake export filter", .destination = "/tmp"});
    recordings.addRecording("gone", missing);
    EXPECT_FALSE(recordings.openRecording("gone"));
    EXPECT_TRUE(isShown("File does not exist."));
    dismissMessages(openRecordingTopic);
    EXPECT_FALSE(isShown("File does not exist."));
    // This error has no topic, so dismissing the messages about opening a recording must leave it
    // in place.
    theApplication->logMessage(Status::Error, "The drive is full.");
    dismissMessages(openRecordingTopic);
    EXPECT_TRUE(isShown("The drive is full."));
    emit theApplication->operationManager()->sigRecordingSaved("/Videos/Recording_1");
    EXPECT_EQ(bar.currentMessage(), "") << "the error isn't read yet";
    program.control().rightPane()->setPage(RightPane::Log);
    // Opening the log removes the error, and the older warning must not come back in its place.
    EXPECT_FALSE(isShown("The camera sends frames again."));

    theApplication->logMessage(Status::Warning, "The drive is slow.");
    emit theApplication->operationManager()->sigRecordingSaved("/Videos/Recording_1");
    EXPECT_EQ(bar.currentMessage(), "") << "it hides the warning";
    // The start of a recording removes the warning. The message about the recording saved before
    // must not appear belatedly.
    emit theApplication->operationManager()->sigStartOperation(Operation::Record, 1);
    EXPECT_FALSE(isShown("The drive is slow."));
    EXPECT_EQ(bar.currentMessage(), "") << "it speaks of the recording before";

    emit theApplication->operationManager()->sigRecordingSaved("/Videos/Recording_1");
    EXPECT_NE(bar.currentMessage(), "");
    // Here the order is reversed: the saved recording is announced first, and the new error has to
    // clear that message to be seen.
    theApplication->logMessage(Status::Error, "The camera is gone.");
    EXPECT_EQ(bar.currentMessage(), "") << "it hides the error";
}

TEST(VideoWindow, ShowsExistingCamerasIfNoWindowIsStored) {
    CameraKey key = 0;
    {
        const RunningProgram program;
        key = program.addCamera("Left");
    }
    // The cameras stay in the configuration, so the second program finds a camera but no window
    // that lists it.
    ConfigurationFile().remove("Windows");
    const RunningProgram program(true);
    EXPECT_TRUE(program.control().cameras()->isCameraVisible(key));
}

TEST(WindowStatusBar, RemovesMessagesAboutResolvedProblems) {
    // `driver` is a reference to the state of the fake camera, so changing it later affects the
    // running program. The name must be the same as in `addCamera`, and the failure is set up
    // before the camera is added.
    FakeCamera& driver = fakeCamera("Locked");
    driver.arms = false;
    driver.error = u"in use";
    const RunningProgram program;
    const auto shows = [&](const QString& text) {
        const auto labels = program.control().findChild<WindowStatusBar*>()->findChildren<QLabel*>();
        return std::ranges::any_of(labels, [&](auto* label) { return label->text().endsWith(text); });
    };
    const CameraKey key = program.addCamera("Locked");
    ASSERT_TRUE(waitFor([&] { return shows("Locked: Unable to start streaming: in use"); }));
    theApplication->logMessage(Application::Status::Warning, "Locked: The camera is back.");
    // The error about the camera persists and is more severe than the warning, so it stays in
    // view.
    EXPECT_FALSE(shows("Locked: The camera is back."));
    driver.arms = true;
    // Once the driver arms, the error gives way to the message, which the test doesn't log a
    // second time.
    EXPECT_TRUE(waitFor([&] { return shows("Locked: The camera is back."); }));

    // The message is removed without another one replacing it, and also when the camera is deleted.
    showMessage(Common::Log::Error, "Locked: in use", key);
    EXPECT_TRUE(shows("Locked: in use"));
    // The message was shown with the key of this camera, which ties the two together.
    program.cameras().deleteCameras({key});
    EXPECT_FALSE(shows("Locked: in use"));
}
