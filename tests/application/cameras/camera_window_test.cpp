/*
 * Tests the window that shows a camera's picture, with its status bars, buttons, menus and
 * keyboard shortcuts. The tests pass made-up frames to the window, or let a fake camera or a fake
 * recording supply them, and then read the displayed frame and the labels. Starts and stops of
 * operations are mostly reported by calling the window's own handlers, so most tests need no real
 * recording or export. Much of the program reacts only in the event loop, so the helpers process
 * events, and results that take longer are awaited. A menu stays open after it has been searched,
 * and must be closed before the next step.
 */
#include "application/cameras/camera_window.h"

#include "application/cameras/camera_state_icon.h"
#include "application/cameras/camera_status_bar_bottom.h"
#include "application/cameras/camera_status_bar_top.h"
#include "application/cameras/camera_view.h"
#include "application/cameras/video_area.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/shell/right_pane.h"
#include "application/shell/video_window_settings.h"
#include "application/widgets/status_bar_label.h"
#include "common/data/video_data_type.h"
#include "tests/application/recordings/played_recording.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_modules.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QApplication>
#include <QMenu>
#include <QPointer>
#include <QStackedWidget>
#include <QTest>
#include <QTimer>

#include <thread>

using namespace Ostrel;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// 2024-05-01 13:45:12
constexpr Common::Timestamp firstTime(133590447120000000);

/// Returns a frame of 4 x 2 pixels, all with the gray level `number`. Frames are a tenth of a second apart.
Common::FrameHandle frame(int number) {
    const auto buffer = Common::Buffer::create(8);
    // One byte for each of the 4 x 2 pixels. The gray level lets a histogram be predicted from the
    // frame's number.
    std::fill_n(buffer->getData(), 8, std::uint8_t(number));
    // Both the time and the frame number follow from `number`: frame(7) is 0.7 s later than
    // `firstTime`.
    return Common::Frame::create(Common::VideoDataType::create(8, 4, 4, 2, Common::VideoFormat::Monochrome),
                                 buffer, firstTime + number * Common::Timestamp::ticksPerSecond / 10,
                                 std::uint64_t(number));
}

/// A recording on a sleeping drive, which finds no frame until `isAwake` is set.
struct SleepingRecording : PlayedRecording {
    using PlayedRecording::PlayedRecording;
    // Atomic because the search waits for it in one thread while another one sets it.
    std::atomic<bool> isAwake = false;

    bool frameTime(int stream, std::uint64_t number, Common::Timestamp* time) override {
        // Blocks the calling thread. The flag is set when a window is destroyed, so a search in
        // the user interface's thread would never end.
        while (!isAwake)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return PlayedRecording::frameTime(stream, number, time);
    }
};

class CameraWindowTest : public testing::Test {
protected:
    void deliver(const Common::FrameHandle& frame, CameraFrame::Source source = CameraFrame::Live) {
        // Hands over the frame in the same form as a frame from a camera, then lets the window
        // react to it.
        window().notifyFrame(CameraFrame::Handle(new CameraFrame(source, frame, key)));
        QCoreApplication::processEvents();
    }
    CameraWindow& windowOf(CameraKey camera) {
        return *program.control().rightPane()->videoArea()->cameraWindow(camera);
    }
    CameraWindow& window() { return windowOf(key); }
    /// Returns the number of the displayed frame, or -1 if there is none.
    int shown() {
        const Common::FrameHandle frame = window().view().currentFrame();
        return frame ? int(frame->getFrameNumber()) : -1;
    }
    /// Returns the value in the bars whose tool tip starts with `name`, or "hidden" if it isn't visible.
    static QString value(const CameraWindow& window, const QString& name) {
        // Labels are found by the start of their tool tip. Visibility is judged relative to the
        // window, so a window that isn't on the screen can be checked too. A visible label without
        // a value shows "-", which differs from "hidden".
        for (const StatusBarLabel* label : window.findChildren<StatusBarLabel*>())
            if (label->toolTip().startsWith(name) && label->isVisibleTo(&window))
                return label->value();
        return "hidden";
    }
    QString value(const QString& name) { return value(window(), name); }
    QAction* button(const QString& text) {
        for (QAction* action : window().findChildren<QAction*>())
            if (action->text().startsWith(text))
                return action;
        // Null if there is no such button, for example because the text has changed.
        return nullptr;
    }
    /// Opens a button's menu and returns the entry at `path`, a list of menu texts.
    QAction* entry(const QString& menuButton, const QStringList& path) {
        // Unlike a menu that is run with its own event loop, this one is already open when
        // `trigger` returns.
        button(menuButton)->trigger();
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        QAction* found = nullptr;
        // Goes one level deeper for each text. The submenus aren't opened, only their actions are
        // searched. An entry without a submenu can only be the last one in the path.
        for (const QString& text : path) {
            found = nullptr;
            // The first match wins. This matters for "View histogram", which is also the start of
            // "View histogram (secondary viewer)" and therefore must come first in the menu.
            for (QAction* action : menu->actions())
                if (!found && action->text().startsWith(text))
                    found = action;
            if (!found)
                break;
            menu = found->menu();
        }
        // Kept so that the caller can close the menu, which is still open now, even if nothing was
        // found.
        openMenu = QApplication::activePopupWidget();
        return found;
    }
    void choose(const QString& menuButton, const QStringList& path) {
        entry(menuButton, path)->trigger();
        openMenu->close();
        // Deletes the closed menu now if it is scheduled for deletion, so that it can't be
        // mistaken for the next one.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    void press(int keyCode, Qt::KeyboardModifiers modifiers = Qt::ControlModifier) {
        // The key goes to the main window, not to the camera's window, because shortcuts belong to
        // the whole program window.
        QTest::keyClick(&program.control(), Qt::Key(keyCode), modifiers);
        QCoreApplication::processEvents();
    }

    RunningProgram program;
    // Comes after the program, which must exist before it can add a camera.
    const CameraKey key = program.addCamera("Left");
    QWidget* openMenu = nullptr;
};

} // namespace

TEST_F(CameraWindowTest, ShowsEachLiveFrameOnceWithItsDetails) {
    QCoreApplication::processEvents();
    std::vector<std::uint64_t> received;
    QObject::connect(
        &window(), &CameraWindow::sigFrameReceived,
        [&](CameraKey, const Common::FrameHandle& frame) { received.push_back(frame->getFrameNumber()); });
    EXPECT_EQ(value("Record Resolution"), "-");
    deliver(frame(1));
    // The same frame again must not be reported a second time.
    deliver(frame(1));
    deliver(frame(2));
    EXPECT_THAT(received, ElementsAre(1, 2));
    EXPECT_EQ(shown(), 2);
    // With false, a frame that is already displayed is ignored. With true, it is shown and
    // reported again, which adds the second 2 to the list.
    window().setFrame(frame(2), false);
    window().setFrame(frame(2), true);
    EXPECT_THAT(received, ElementsAre(1, 2, 2));

    EXPECT_EQ(value("Record Resolution"), "4x2");
    EXPECT_EQ(value("Timestamp"), Application::timestampToString(frame(2)->getTimestamp()));
    EXPECT_EQ(value("Video Format"), "hidden");
    EXPECT_EQ(value("Frames Recorded"), "hidden");
    window().onStartOperation(Operation::Record, key);
    window().onRecordStatus(key, 12);
    // The status of another camera must not replace the count of 12.
    window().onRecordStatus(key + 1, 13);
    window().setFrame(frame(3), false);
    EXPECT_EQ(value("Frames Recorded"), "12");
    window().onStopOperation(Operation::Record, key);
    EXPECT_EQ(value("Frames Recorded"), "hidden");

    // The bars also show the last frame if it comes soon after the previous one.
    deliver(frame(6));
    deliver(frame(7));
    EXPECT_TRUE(waitFor(
        [&] { return value("Timestamp") == Application::timestampToString(frame(7)->getTimestamp()); }));

    // Frame 4 is dropped, so 7 stays. The start of live operation ends the block, and frame 5 is
    // accepted although its number is lower than 7.
    window().blockFrames();
    deliver(frame(4));
    EXPECT_EQ(shown(), 7);
    window().onStartOperation(Operation::Live, key);
    deliver(frame(5));
    EXPECT_EQ(shown(), 5);
    program.control().cameras()->setCameraVisible(key, false);
    deliver(frame(6));
    // A hidden window doesn't take new frames. Whether it keeps the old one is left open here.
    EXPECT_NE(shown(), 6);
}

TEST_F(CameraWindowTest, ReportsAFailedConversionOnceAndStillShowsFrames) {
    QStringList messages;
    QObject::connect(theApplication.get(), &Application::sigMessageLogged,
                     [&](Application::Status, const QString& text) { messages += text; });
    // The first step names a filter that doesn't exist. The second one exists, but is told by its
    // settings to refuse.
    const struct {
        Common::Conversion::Step step;
        const char* reason;
    } cases[] = {
        {{"nowhere", {}, false}, "Conversion filter \"nowhere\" failed to load."},
        {{"test filter", {}, false}, "test filter: "},
    };
    // Continues through both cases, because a frame with the same number as the displayed one
    // would be ignored.
    int number = 0;
    // The step is copied, since the loop changes its settings.
    for (auto [step, reason] : cases) {
        step.settings["Mode"] = Bastra::String("Refuse");
        Common::Conversion::Sequence steps;
        steps.push_back(step);
        program.cameras().camera(key)->setConversion(steps);
        messages.clear();
        // Three frames fail in the same way. Each is displayed nevertheless, but there is only one
        // message.
        for (int count = 0; count < 3; ++count) {
            deliver(frame(++number));
            EXPECT_EQ(shown(), number);
        }
        ASSERT_EQ(messages.size(), 1) << reason << messages.join('\n').toStdString();
        EXPECT_THAT(messages.first().toStdString(), HasSubstr(reason));
        // A new start makes the window report the failure once more, so the count goes from 1 to
        // 2.
        window().onStartOperation(Operation::Live, key);
        deliver(frame(++number));
        EXPECT_EQ(messages.size(), 2);
    }
}

TEST_F(CameraWindowTest, HidesTheFrameDuringAnExportAndRestoresItAfterwards) {
    QCoreApplication::processEvents();
    deliver(frame(7));
    window().onStartOperation(Operation::Export, key);
    EXPECT_EQ(shown(), -1);
    // Frames that are read for the export aren't displayed either.
    deliver(frame(8), CameraFrame::Export);
    EXPECT_EQ(shown(), -1);
    // The end for this one camera isn't the end of the export. Only the stop with key 0 brings
    // frame 7 back.
    window().onStopOperation(Operation::Export, key);
    EXPECT_EQ(shown(), -1);
    window().onStopOperation(Operation::Export, 0);
    EXPECT_EQ(shown(), 7);
}

TEST_F(CameraWindowTest, ShowsTheFramePositionInTheReviewedRecording) {
    // Builds the description of a recording by hand. No frames are needed, only the name and the
    // number of frames.
    const auto stream = boost::make_shared<Lumetra::ExportFilter::CameraData>();
    stream->name = "Left";
    stream->frameCount = 40;
    const auto recording = boost::make_shared<RecordingInfo>();
    // A vector with one element, the stream from above.
    recording->cameraData =
        boost::make_shared<std::vector<Lumetra::ExportFilter::CameraDataHandle>>(1, stream);
    theApplication->recordingsManager()->addRecording("Take", recording);
    theApplication->setPerspective(Application::ReviewPerspective, false);
    const CameraKey review = program.cameras().addReviewCamera(stream, nullptr);
    program.control().cameras()->showAllCameras();
    QCoreApplication::processEvents();

    CameraWindow& window = windowOf(review);
    window.setActiveRecording("Take");
    // Frame numbers begin at 0 and positions at 1, so frame 4 of 40 is shown as 5/40.
    window.setFrame(frame(4), true);
    EXPECT_EQ(value(window, "Position"), "5/40");
    // Without a recording there is no total, so the label disappears.
    window.setActiveRecording({});
    EXPECT_EQ(value(window, "Position"), "hidden");
}

TEST_F(CameraWindowTest, ShowsTimesRelativeToTheRunningRecording) {
    Application::Settings settings = theApplication->settings();
    settings.UseRelativeTime = true;
    theApplication->setSettings(settings);
    theApplication->recordingsManager()->addRecording("Open", PlayedRecording::create("Open", 10));
    ASSERT_TRUE(theApplication->recordingsManager()->openRecording("Open"));
    // Tells the program that a recording has started, without running one.
    emit theApplication->operationManager()->sigStartOperation(Operation::Record, key);
    VideoWindow::Settings second;
    second.name = "Second";
    // This window is created after the start, so it gets no signal about it and must find out by
    // itself that a recording is running.
    VideoWindow& other = *program.windows().createWindow(second);
    other.cameras()->setCameraVisible(key, true);
    CameraWindow& window = *other.rightPane()->videoArea()->cameraWindow(key);
    window.notifyFrame(CameraFrame::Handle(new CameraFrame(CameraFrame::Live, frame(7), key)));
    // The label changes with a delay, and shows "-" until then.
    EXPECT_TRUE(waitFor([&] { return value(window, "Timestamp") != "-"; }));
    // Without the setting, this would be a time of day, 0.7 s after `firstTime`.
    EXPECT_EQ(value(window, "Timestamp"), "00:00:00.000");
}

TEST_F(CameraWindowTest, StoresViewSettingsAndAppliesThemToAllCameras) {
    const CameraKey other = program.addCamera("Right");
    QCoreApplication::processEvents();
    EXPECT_EQ(value("Zoom level"), "1.0X");
    EXPECT_FALSE(button("No zoom")->isEnabled());
    button("Zoom in")->trigger();
    // Each step multiplies the factor by 1.1. Two steps give 1.21, which is displayed as 1.2X.
    button("Zoom in")->trigger();
    EXPECT_EQ(value("Zoom level"), "1.2X");
    // The shortcuts apply to both cameras, unlike the buttons. That is why the other camera ends
    // at 1.1, after one step, while this one is at the third power of 1.1.
    press(Qt::Key_Plus);
    press(Qt::Key_I);
    choose("Settings", {"Attributes / Buttons", "Video Format"});
    // The label has become visible, but there hasn't been a frame to describe.
    EXPECT_EQ(value("Video Format"), "-");
    const CameraViewSettings settings = window().view().settings();
    EXPECT_DOUBLE_EQ(settings.zoomFactor, 1.1 * 1.1 * 1.1);
    EXPECT_EQ(settings.cursorMode, CameraViewSettings::ZoomSelect);
    EXPECT_DOUBLE_EQ(windowOf(other).view().settings().zoomFactor, 1.1);
    // Both cameras belong to the same window, so the file has one entry.
    EXPECT_EQ(program.stored("Windows/size").toInt(), 1);

    choose("Settings", {"Apply to All"});
    // Applying the settings changes the other camera's view at once, and also what is stored for
    // it, as the next lines check.
    EXPECT_EQ(windowOf(other).view().settings(), settings);
    CameraViewSettings stored;
    stored.load(0, other);
    EXPECT_EQ(stored, settings);
    EXPECT_TRUE(stored.videoFormat);
    // An invalid number base in the file is replaced with the default.
    stored.pixelBase = 0;
    stored.save(0, other);
    stored.load(0, other);
    EXPECT_EQ(stored.pixelBase, 10);

    // While the picture is fitted to the window, zooming by hand is off. The shortcut is ignored
    // too, and the previous factor is kept.
    button("Zoom fit")->trigger();
    EXPECT_FALSE(button("Zoom in")->isEnabled());
    press(Qt::Key_Plus);
    EXPECT_EQ(window().view().settings().zoomFactor, settings.zoomFactor);
    // Loading the settings of a window that isn't stored returns the defaults, and doesn't add it to the
    // file.
    stored.load(5, key);
    EXPECT_EQ(stored, CameraViewSettings());
    EXPECT_EQ(program.stored("Windows/size").toInt(), 1);
}

TEST_F(CameraWindowTest, LeavesFullScreenOnEscapeAndWhenItsCameraIsDeleted) {
    const CameraKey other = program.addCamera("Right");
    QCoreApplication::processEvents();
    // Hides the bars. Escape brings them back, even though the window isn't in full screen.
    choose("Settings", {"Attributes / Buttons", "Status bars"});
    EXPECT_EQ(value("Zoom level"), "hidden");
    press(Qt::Key_Escape, Qt::NoModifier);
    EXPECT_EQ(value("Zoom level"), "1.0X");

    choose("Actions", {"Full screen"});
    QCoreApplication::processEvents();
    EXPECT_TRUE(program.control().isFullScreen());
    // The other camera's window is hidden while this one fills the whole program window.
    EXPECT_FALSE(windowOf(other).isVisible());
    EXPECT_EQ(window().size(), program.control().size());
    press(Qt::Key_Escape, Qt::NoModifier);
    EXPECT_FALSE(program.control().isFullScreen());
    EXPECT_TRUE(windowOf(other).isVisible());

    // Deleting the camera ends full screen.
    program.control().cameras()->setFullScreen(key);
    // Without this, the program would stay in full screen for a camera that no longer exists.
    program.cameras().deleteCameras({key});
    QCoreApplication::processEvents();
    EXPECT_FALSE(program.control().isFullScreen());
    EXPECT_TRUE(windowOf(other).isVisible());
}

TEST_F(CameraWindowTest, TogglesTheSelectionWhenItsTopBarIsClicked) {
    QCoreApplication::processEvents();
    program.control().cameras()->deselectAllCameras();
    auto* bar = window().findChild<CameraStatusBarTop*>();
    // The window's selection and the camera's own flag must both change. A second click at the
    // same point reverses it.
    QTest::mouseClick(bar, Qt::LeftButton, {}, {60, 10});
    EXPECT_TRUE(program.control().cameras()->isCameraSelected(key));
    EXPECT_TRUE(program.cameras().camera(key)->isSelected());
    QTest::mouseClick(bar, Qt::LeftButton, {}, {60, 10});
    EXPECT_FALSE(program.control().cameras()->isCameraSelected(key));
}

TEST_F(CameraWindowTest, AppliesAndRestoresEachDisplayMode) {
    const CameraKey other = program.addCamera("Right");
    QCoreApplication::processEvents();
    deliver(frame(1));
    // The normal picture comes last, so that every pass has to switch away from another mode.
    for (const auto& [text, mode] : {std::pair("View pixel values", CameraViewSettings::PixelValues),
                                     {"View histogram", CameraViewSettings::Histogram},
                                     {"View waterfall", CameraViewSettings::Waterfall},
                                     {"View images", CameraViewSettings::Image}}) {
        SCOPED_TRACE(text);
        choose("Settings", {"Display Mode", text});
        EXPECT_EQ(window().view().settings().displayMode, mode);
        // Stores the mode for the other camera as well, from where the next lines read it back.
        choose("Settings", {"Apply to All"});
        CameraViewSettings stored;
        stored.load(0, other);
        EXPECT_EQ(stored.displayMode, mode);
        // The program would show this after a restart.
        EXPECT_EQ(CameraView(other, *program.control().cameras()).settings().displayMode, mode);
        // Zooming is offered only in the two modes that show a picture. The number base is offered
        // only for pixel values.
        const bool showsPicture = mode == CameraViewSettings::Image || mode == CameraViewSettings::Waterfall;
        EXPECT_EQ(button("Zoom in")->isEnabled(), showsPicture);
        EXPECT_EQ(entry("Settings", {"Base"}) != nullptr, mode == CameraViewSettings::PixelValues);
        // The search for the entry has opened the menu, whether or not the entry was found.
        openMenu->close();
    }
}

TEST_F(CameraWindowTest, ShowsAHistogramBelowThePicture) {
    QCoreApplication::processEvents();
    // Finds a visible viewer other than the main one, or returns null if there is none.
    const auto histogram = [&]() -> CommonQt::VideoViewer* {
        for (auto* viewer : window().findChildren<CommonQt::VideoViewer*>())
            if (viewer != &window().view() && viewer->isVisible())
                return viewer;
        return nullptr;
    };
    EXPECT_FALSE(histogram());
    choose("Settings", {"Display Mode", "View histogram (secondary viewer)"});
    ASSERT_TRUE(histogram());
    // The picture keeps more than twice the height of the histogram.
    EXPECT_GT(window().view().height(), 2 * histogram()->height());
    deliver(frame(3));
    EXPECT_EQ(histogram()->currentFrame(), window().view().currentFrame());
    // The mouse points at gray level 3. All 4 x 2 pixels of frame 3 have this level, hence the
    // count of 8.
    QTest::mouseMove(histogram()->findChild<QStackedWidget*>()->currentWidget(), {3, 5});
    EXPECT_EQ(value("Pixel Coordinate"), "Val:3 Cnt:8");

    // The second viewer must go through an export like the main one: it is emptied, shows a
    // message, and gets its frame back after the stop with key 0.
    window().onStartOperation(Operation::Export, key);
    EXPECT_FALSE(histogram()->currentFrame());
    EXPECT_EQ(histogram()->message(), "Preparing to export");
    window().onStopOperation(Operation::Export, 0);
    EXPECT_EQ(histogram()->currentFrame()->getFrameNumber(), 3);
    window().clearDisplay(false);
    EXPECT_FALSE(histogram()->currentFrame());

    // When the main view turns into a histogram, the second one disappears and can't be chosen any
    // more.
    choose("Settings", {"Display Mode", "View histogram"});
    EXPECT_FALSE(histogram()) << "one is enough";
    EXPECT_FALSE(entry("Settings", {"Display Mode", "View histogram (secondary viewer)"})->isEnabled());
    openMenu->close();
}

TEST_F(CameraWindowTest, ButtonsNavigateBetweenRecordedFrames) {
    // There is nothing to navigate in while frames come from a camera.
    EXPECT_FALSE(button("Next frame")->isEnabled());
    RecordingsManager& recordings = *theApplication->recordingsManager();
    recordings.addRecording("run", PlayedRecording::create("run", 100));
    theApplication->setPerspective(Application::ReviewPerspective, false);
    recordings.openRecording("run");
    const CameraWindow& review = windowOf(1);
    // Triggers a button by its exact text and returns the number of the frame displayed
    // afterwards.
    const auto step = [&](const char* text) {
        for (QAction* action : review.findChildren<QAction*>())
            if (action->text() == text)
                action->trigger();
        return review.view().currentFrame()->getFrameNumber();
    };
    // At either end of the recording, a further step changes nothing: 0 stays 0, and below, 99
    // stays 99.
    EXPECT_EQ(step("Previous frame"), 0);
    EXPECT_EQ(step("Next frame"), 1);
    EXPECT_EQ(step("Next frame"), 2);
    EXPECT_EQ(step("Last frame"), 99);
    EXPECT_EQ(step("Next frame"), 99);
    EXPECT_EQ(step("Previous frame"), 98);
    EXPECT_EQ(step("First frame"), 0);
    // The user counts from 1, so "100" leads to frame 99. The three entries after "50" are refused
    // and leave frame 49 in place. "0" leads to the first frame without a warning, so there are
    // three warnings in all.
    const std::pair<const char*, std::uint64_t> entries[] = {
        {"100", 99}, {"1", 0}, {"50", 49}, {"101", 49}, {"-1", 49}, {"ten", 49}, {"0", 0}};
    for (const auto& [entry, number] : entries) {
        program.questions.text = entry;
        EXPECT_EQ(step("Go to frame"), number) << entry;
    }
    // Removes the prompts, so that only the warnings remain.
    program.questions.shownTexts.removeAll("Please enter a frame index:");
    const QString warning = "Not a valid frame index. Must be an integer between 1 and 100.";
    EXPECT_THAT(program.questions.shownTexts, ElementsAre(warning, warning, warning));
}

TEST_F(CameraWindowTest, CanBeClosedWhileSearchingForAFrame) {
    const auto info = PlayedRecording::create("run", 100);
    const auto recording = boost::make_shared<SleepingRecording>(100);
    // Replaces the reader before the recording is added, so that all searches go to the sleeping
    // one.
    info->reader = recording;
    theApplication->recordingsManager()->addRecording("run", info);
    theApplication->setPerspective(Application::ReviewPerspective, false);
    ASSERT_TRUE(theApplication->recordingsManager()->openRecording("run"));
    program.questions.text = "50";
    for (const char* text : {"Next frame", "Go to frame"}) {
        SCOPED_TRACE(text);
        VideoWindow::Settings settings;
        settings.name = "Second";
        // Not the main window, so it can be closed while the program goes on.
        settings.control = false;
        // Becomes null when the window is destroyed, which is what the last check looks at.
        const QPointer<VideoWindow> second = program.windows().createWindow(settings);
        second->cameras()->setCameraVisible(1, true);
        recording->isAwake = false;
        // The search can finish only after the window is gone, which forces the order that this
        // test is about.
        QObject::connect(second, &QObject::destroyed, [&] { recording->isAwake = true; });
        // Closes the window while the user is still being asked for a number, and completes its
        // deletion before the answer is returned.
        program.questions.whileEnteringText = [&] {
            second->close();
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        };
        // Closes the window from the event loop that runs during the search. The timer is dropped
        // if the window is gone by then.
        QTimer::singleShot(0, second, &QWidget::close);
        for (QAction* action : second->rightPane()->videoArea()->cameraWindow(1)->findChildren<QAction*>())
            if (action->text() == text) {
                action->trigger();
                // Necessary, because the rest of the list may point to actions that were destroyed
                // with the window.
                break;
            }
        EXPECT_FALSE(second);
    }
}

TEST_F(CameraWindowTest, ShowsWhyNoFrameIsAvailable) {
    FakeCamera& driver = fakeCamera("Refusing");
    // Set before the camera is added, so that already the first attempt to start fails.
    driver.arms = false;
    driver.error = u"no cable";
    const CameraKey failingCamera = program.addCamera("Refusing");
    const auto showsMessage = [&](const QString& text) {
        return waitFor([&] { return windowOf(failingCamera).view().message() == text; });
    };
    EXPECT_TRUE(showsMessage("Unable to start streaming: no cable"));
    // Nothing else is done here: the program tries again by itself, and the message changes when
    // the start succeeds.
    driver.arms = true;
    EXPECT_TRUE(showsMessage("No Frame Available"));
}

TEST_F(CameraWindowTest, ShowsWhenACameraStopsDeliveringFrames) {
    FakeCamera& driver = fakeCamera("Fading");
    // The supply is limited to 200 responses, so the camera falls silent during the test. At 10 ms
    // each, this takes about two seconds.
    for (std::uint32_t i = 0; i < 200; ++i)
        driver.responses.push_back({1, i, 0, std::chrono::milliseconds(10)});
    const CameraKey fading = program.addCamera("Fading");
    const auto detects = [&] { return value(windowOf(fading), "Camera Status").contains("Detected: "); };
    const CameraHandle camera = program.cameras().camera(fading);
    // Reported to the camera directly, as the icon depends on the camera's own state.
    camera->onStartOperation(Operation::Record, fading);
    EXPECT_TRUE(waitFor(detects));
    EXPECT_EQ(cameraStateIcon(*camera), ":/images/icons/record.ico");
    // A camera whose frames are left out counts as silent even while frames arrive. This can be
    // undone.
    camera->onOmittedByFormat(true);
    EXPECT_EQ(cameraStateIcon(*camera), ":/images/icons/silent.ico");
    camera->onOmittedByFormat(false);
    EXPECT_EQ(cameraStateIcon(*camera), ":/images/icons/record.ico");
    // The responses have run out, so the status no longer reports a detected signal. The icon
    // turns silent although the recording hasn't been stopped yet.
    EXPECT_TRUE(waitFor([&] { return !detects(); }));
    EXPECT_EQ(cameraStateIcon(*camera), ":/images/icons/silent.ico");
    camera->onStopOperation(Operation::Record, fading);
    EXPECT_EQ(cameraStateIcon(*camera), ":/images/icons/silent.ico");
    // Once the recording has stopped, the status names the camera and says that it delivers
    // nothing.
    EXPECT_TRUE(
        waitFor([&] { return value(windowOf(fading), "Camera Status") == "Fading: No frames come."; }));
}
