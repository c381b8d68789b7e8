/*
 * Drives the time controls below the video through buttons, shortcuts, mouse events and dialogs,
 * and checks the visible range, the current time and the selection. The fixture opens a generated
 * recording of ten minutes and records each time that the locator sends out, so a test can tell a
 * changed display from a request for a new picture. Times are compared in seconds from the first
 * frame, with -1 for no time. The last test does without the fixture, because it has to end one
 * program and start another.
 */
#include "application/recordings/frame_locator.h"

#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/recordings/date_time_dialog.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "tests/application/recordings/played_recording.h"
#include "tests/application/shell/running_program.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDateTimeEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QStatusBar>
#include <QTest>
#include <QTimer>

using namespace Ostrel;
using namespace testing;

namespace {

// The conversion cuts off fractions of a tick. Tests that need finer offsets add ticks to the
// result.
Common::Timestamp at(double seconds) {
    return RecordedFrames::firstTime + std::int64_t(seconds * Common::Timestamp::ticksPerSecond);
}
double secondsOf(const Common::OptTimestamp& time) {
    // A second has 10'000'000 ticks, so this rounds to a tenth of a millisecond. For example, 600
    // seconds are 6'000'000'000 ticks, which become 6'000'000 and then exactly 600. Without
    // rounding, the comparisons with `EXPECT_EQ` would depend on single ticks.
    return time ? std::round(double(*time - RecordedFrames::firstTime) / 1000) / 10'000 : -1;
}

/// Opens a recording of ten minutes in the review perspective.
class FrameLocatorTest : public Test {
protected:
    FrameLocatorTest() {
        // The mouse tests allow errors of one or two seconds, so a pixel must not stand for too
        // much time. Even over the full 1400 pixels, 600 seconds make about 0.43 seconds per
        // pixel.
        program.control().resize(1400, 900);
        // Frames are 10 ms apart, so 60'000 intervals last 600 seconds, and the last frame needs
        // one more.
        recordings.addRecording("run", PlayedRecording::create("run", 60'001));
        theApplication->setPerspective(Application::ReviewPerspective, false);
        recordings.openRecording("run");
        QCoreApplication::processEvents();
        // Connected after the recording is open and pending events are handled, so `emittedTimes`
        // starts without the times sent while opening.
        QObject::connect(&locator, &FrameLocator::sigCurrentTimeChanged,
                         [this](Common::Timestamp time) { emittedTimes.push_back(secondsOf(time)); });
    }

    // Compares just the start of the tool tip, so further text may follow it. An unknown name
    // throws, which GoogleTest reports as a failure of the test.
    QPushButton& button(const QString& toolTip) const {
        for (QPushButton* button : locator.findChildren<QPushButton*>())
            if (button->toolTip().startsWith(toolTip))
                return *button;
        throw std::runtime_error("no button");
    }
    void press(int key, Qt::KeyboardModifiers modifiers) const {
        // Keys are sent to the main window and not to the locator, so the shortcuts have to work
        // from there.
        QTest::keyClick(&program.control(), Qt::Key(key), modifiers);
    }
    using Span = std::pair<double, double>;
    Span range() const { return {secondsOf(locator.rangeStart()), secondsOf(locator.rangeStop())}; }
    Span selection() const {
        return {secondsOf(locator.selectionStart()), secondsOf(locator.selectionStop())};
    }
    double current() const { return secondsOf(locator.currentTime()); }
    QWidget& line(const char* name) const { return *locator.findChild<QWidget*>(name); }
    /// Returns the position on a line for a part of its time, from 0 (start) to 1 (end).
    static QPoint positionIn(const QWidget& line, double part) {
        const int margin = line.objectName() == "TimeLine" ? 8 : 1;
        return {margin + int(std::lround(part * (line.width() - 2 * margin))), line.height() / 2};
    }
    /// Calls `answer` with the next dialog for entering a time, and clicks "OK".
    static void answerDialog(const std::function<void(DateTimeDialog&)>& answer) {
        // Must be called before the click that opens the dialog. That click doesn't return while
        // the modal dialog is open, but the dialog's own event loop runs this timer.
        QTimer::singleShot(0, [answer] {
            auto* dialog = qobject_cast<DateTimeDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            answer(*dialog);
            dialog->findChild<QPushButton*>()->click();
            // If "OK" didn't close the dialog, it would stay open and block the test forever.
            if (dialog->isVisible())
                dialog->reject();
        });
    }

    // Has to be the first member, because the references below are taken from the running program.
    RunningProgram program;
    RecordingsManager& recordings = *theApplication->recordingsManager();
    FrameLocator& locator = *program.control().bottomPane()->frameLocator();
    std::vector<double> emittedTimes;
};

constexpr auto controlAlt = Qt::ControlModifier | Qt::AltModifier;
constexpr auto controlShift = Qt::ControlModifier | Qt::ShiftModifier;

} // namespace

TEST_F(FrameLocatorTest, ZoomsAroundTheCurrentTimeAndPans) {
    EXPECT_EQ(range(), Span(0, 600));
    EXPECT_FALSE(button("No zoom").isEnabled());
    locator.setCurrentTime(at(60), true);
    button("Zoom in").click();
    // Zooming halves the range and keeps the current time at the same relative position. 60 is a
    // tenth of the way from 0 to 600, so the new 300 seconds start at 60 - 30 = 30, and the next
    // 150 at 60 - 15 = 45.
    EXPECT_EQ(range(), Span(30, 330));
    press(Qt::Key_Plus, controlAlt);
    EXPECT_EQ(range(), Span(45, 195));
    button("Zoom out").click();
    EXPECT_EQ(range(), Span(30, 330));
    EXPECT_EQ(current(), 60);
    press(Qt::Key_Minus, controlAlt);
    EXPECT_EQ(range(), Span(0, 600));

    locator.setRange(at(100), at(300));
    // The old time of 60 is outside the new range, so the current time moves to its start.
    EXPECT_EQ(current(), 100);
    // The arrow keys move by a whole range width, but not past the ends: after 300 to 500, the
    // next step would give 500 to 700 and becomes 400 to 600. The steps build on each other, so
    // their order matters.
    const std::tuple<int, Span, double> steps[] = {
        {Qt::Key_Right, {300, 500}, 300}, {Qt::Key_Right, {400, 600}, 400}, {Qt::Key_Left, {200, 400}, 200},
        {Qt::Key_End, {400, 600}, 400},   {Qt::Key_Home, {0, 200}, 0},      {Qt::Key_N, {0, 600}, 0}};
    for (const auto& [key, expectedRange, expectedTime] : steps) {
        press(key, controlAlt);
        EXPECT_EQ(range(), expectedRange) << key;
        EXPECT_EQ(current(), expectedTime) << key;
    }

    // Zooming out works even after zooming in as far as possible.
    for (int i = 0; i < 60; ++i)
        button("Zoom in").click();
    // Sixty halvings would end far below one tick, and an empty range could never grow again by
    // doubling. The whole recording has less than 2^33 ticks, so 41 clicks are enough even from a
    // single tick.
    button("Zoom out").click();
    for (int i = 0; i < 40; ++i)
        button("Zoom out").click();
    EXPECT_EQ(range(), Span(0, 600));
}

TEST_F(FrameLocatorTest, RejectsInvalidRangesAndSelections) {
    EXPECT_FALSE(locator.setRange(at(20), at(10)));
    // The order of the times is right here, but the range is completely behind the end of the
    // recording.
    EXPECT_FALSE(locator.setRange(at(700), at(800)));
    EXPECT_FALSE(locator.setSelection(at(20), at(10)));
    // A selection that ends one second too late is refused and not shortened.
    EXPECT_FALSE(locator.setSelection(at(20), at(601)));
    EXPECT_EQ(range(), Span(0, 600));
    EXPECT_FALSE(locator.hasSelection());
    // Times less than a microsecond from an end of the recording mean the end itself.
    EXPECT_TRUE(locator.setRange(at(0) + 9, at(600) - 9));
    // Compared as exact timestamps, since `range()` rounds and would hide a difference of 9 ticks.
    EXPECT_EQ(*locator.rangeStart(), at(0));
    EXPECT_EQ(*locator.rangeStop(), at(600));

    recordings.closeActiveRecording();
    // Without a recording there are no times at all, and setting one has to fail without harm.
    EXPECT_EQ(range(), Span(-1, -1));
    EXPECT_FALSE(locator.setCurrentTime(at(3), true));
    EXPECT_FALSE(locator.setSelection(at(1), at(2)));
    EXPECT_FALSE(button("Set the time").isEnabled());
}

TEST_F(FrameLocatorTest, MovesTheRangeToATimeOutsideIt) {
    locator.setRange(at(100), at(200));
    locator.setCurrentTime(at(250), true);
    // The range keeps its width of 100 seconds and starts at the new time, which was behind it.
    EXPECT_EQ(range(), Span(250, 350));
    locator.setCurrentTime(at(90), true);
    // Going back, the range contains the new time but doesn't start at it: the result is 0 to 100
    // and not 90 to 190.
    EXPECT_EQ(range(), Span(0, 100));
    locator.setCurrentTime(at(10'000), true);
    // The time is limited to the end of the recording before it is used, so 600 is sent and not
    // 10'000.
    EXPECT_EQ(range(), Span(500, 600));
    EXPECT_EQ(current(), 600);
    EXPECT_THAT(emittedTimes, ElementsAre(250, 90, 600));
    // A time that comes from the review isn't sent back.
    locator.onReviewTimeChanged(at(20));
    EXPECT_EQ(current(), 20);
    EXPECT_EQ(emittedTimes.size(), 3);
}

TEST_F(FrameLocatorTest, KeepsTheTimeWhenTheRecordingIsReopened) {
    recordings.addRecording("other", PlayedRecording::create("other", 101));
    locator.setCurrentTime(at(60), true);
    recordings.openRecording("run");
    // Opening the same recording again keeps the time, while another recording starts at 0. Its
    // 101 frames last one second.
    EXPECT_EQ(current(), 60);
    recordings.openRecording("other");
    EXPECT_EQ(current(), 0);
    EXPECT_EQ(range(), Span(0, 1));
    theApplication->setPerspective(Application::RecordPerspective, false);
    // There is no review time in the record perspective. The recording stays open, though, and its
    // range is back after the return.
    EXPECT_EQ(current(), -1);
    theApplication->setPerspective(Application::ReviewPerspective, false);
    EXPECT_EQ(range(), Span(0, 1));
}

TEST_F(FrameLocatorTest, SelectsTimesWithShiftClicksAndKeys) {
    QWidget& timeLine = line("TimeLine");
    const auto click = [&](double part, Qt::KeyboardModifiers modifiers = {},
                           Qt::MouseButton mouseButton = Qt::LeftButton) {
        QTest::mouseClick(&timeLine, mouseButton, modifiers, positionIn(timeLine, part));
    };
    click(0.5);
    EXPECT_NEAR(current(), 300, 1);
    click(0.25, Qt::ShiftModifier);
    EXPECT_NEAR(selection().first, 150, 1);
    EXPECT_NEAR(selection().second, 300, 1);
    EXPECT_EQ(current(), selection().first);
    // The selection still starts where it began.
    click(0.75, Qt::ShiftModifier);
    // The first click at 300 stays the fixed end. A Shift click on its other side therefore
    // selects 300 to 450 and doesn't extend the old selection to 150 to 450.
    EXPECT_NEAR(selection().first, 300, 1);
    EXPECT_NEAR(selection().second, 450, 1);
    // This is at 60 seconds, outside the selection, which stays. The next right click, at 360
    // seconds, is inside and clears it.
    click(0.1, {}, Qt::RightButton);
    EXPECT_TRUE(locator.hasSelection());
    click(0.6, {}, Qt::RightButton);
    EXPECT_FALSE(locator.hasSelection());

    Application::Settings settings = theApplication->settings();
    // In milliseconds, so two steps from 10 lead to 11.
    settings.Review.StepInterval = 500;
    theApplication->setSettings(settings);
    locator.setCurrentTime(at(10), true);
    press(Qt::Key_Right, Qt::ShiftModifier);
    press(Qt::Key_Right, Qt::ShiftModifier);
    EXPECT_EQ(selection(), Span(10, 11));
    press(Qt::Key_H, Qt::ControlModifier);
    EXPECT_FALSE(locator.hasSelection());
    press(Qt::Key_Left, Qt::ShiftModifier);
    // The two steps left the current time at 11, and clearing the selection didn't change that.
    // The step back therefore selects from 10.5 to a new fixed end at 11.
    EXPECT_EQ(selection(), Span(10.5, 11));

    // The selection is limited to the visible range, and is cleared if it is completely outside.
    locator.setSelection(at(20), at(40));
    locator.setRange(at(30), at(100));
    EXPECT_EQ(selection(), Span(30, 40));
    locator.setRange(at(50), at(100));
    EXPECT_FALSE(locator.hasSelection());
    // Selecting with the keyboard extends the visible range.
    locator.setCurrentTime(at(100), true);
    // The current time is at the very end of the visible range. Here the range grows to 100.5 and
    // keeps its start, whereas `setCurrentTime` would move it as a whole.
    press(Qt::Key_Right, Qt::ShiftModifier);
    EXPECT_EQ(selection(), Span(100, 100.5));
    EXPECT_EQ(range(), Span(50, 100.5));
}

TEST_F(FrameLocatorTest, DraggingOnTheRecordingLineZooms) {
    QWidget& recordingLine = line("RecordingLine");
    const auto drag = [&](double from, double to) {
        QTest::mousePress(&recordingLine, Qt::LeftButton, {}, positionIn(recordingLine, from));
        // The event is built by hand to state that the left button is still held, which makes the
        // movement a drag.
        QMouseEvent move(QEvent::MouseMove, positionIn(recordingLine, to), Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(&recordingLine, &move);
        QTest::mouseRelease(&recordingLine, Qt::LeftButton, {}, positionIn(recordingLine, to));
    };
    // Covers 1.2 seconds, less than three pixels even at the full window width. Such a small
    // movement counts as a click: it sets the time and doesn't zoom.
    drag(0.5, 0.502);
    EXPECT_EQ(range(), Span(0, 600));
    EXPECT_NEAR(current(), 300, 2);
    // Dragging from right to left has to give the same range as from left to right, with the start
    // before the stop.
    drag(0.75, 0.25);
    EXPECT_NEAR(range().first, 150, 2);
    EXPECT_NEAR(range().second, 450, 2);
    EXPECT_EQ(current(), range().first);
}

TEST_F(FrameLocatorTest, SkipsIntermediateTimesOnAFastTimelineDrag) {
    QWidget& timeLine = line("TimeLine");
    QTest::mousePress(&timeLine, Qt::LeftButton, {}, positionIn(timeLine, 0.1));
    for (const double part : {0.2, 0.3, 0.4, 0.5}) {
        QMouseEvent move(QEvent::MouseMove, positionIn(timeLine, part), Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(&timeLine, &move);
        // The locator itself follows every movement at once. Only the signal that asks for
        // pictures is held back, and the last position is still sent by the end of the drag.
        EXPECT_NEAR(current(), 600 * part, 1);
    }
    QTest::mouseRelease(&timeLine, Qt::LeftButton, {}, positionIn(timeLine, 0.5));
    // The times in between came too fast for the pictures.
    EXPECT_THAT(emittedTimes, ElementsAre(DoubleNear(60, 1), DoubleNear(300, 1)));
}

TEST_F(FrameLocatorTest, StepsBetweenEventsAndEditsThem) {
    for (const double time : {100, 200, 300}) {
        locator.setCurrentTime(at(time), true);
        EXPECT_TRUE(button("Add event").isEnabled());
        press(Qt::Key_E, Qt::ControlModifier);
        // There is an event at the current time now, and a second one can't be added there.
        EXPECT_FALSE(button("Add event").isEnabled());
    }
    // While another page is shown, all buttons are disabled.
    locator.setCurrentTime(at(400), true);
    program.control().rightPane()->setPage(RightPane::Log);
    press(Qt::Key_E, Qt::ControlModifier);
    EXPECT_EQ(recordings.recordingInfo("run")->events.size(), 3);
    program.control().rightPane()->setPage(RightPane::Video);
    press(Qt::Key_Right, Qt::ControlModifier);
    // No event comes after 400, so the search goes on from the start of the recording.
    EXPECT_EQ(current(), 100);
    press(Qt::Key_Right, controlShift);
    press(Qt::Key_Right, controlShift);
    EXPECT_EQ(selection(), Span(100, 300));
    press(Qt::Key_Right, controlShift);
    // After the event at 300, the step leads back to 100, where the selection began. Nothing is
    // left between the two ends, so the selection is cleared.
    EXPECT_EQ(current(), 100);
    EXPECT_FALSE(locator.hasSelection());
    locator.setCurrentTime(at(250), true);
    press(Qt::Key_Left, controlShift);
    EXPECT_EQ(selection(), Span(200, 250));
    EXPECT_EQ(current(), 200);

    // This is the name that the simulated user enters when the program asks for one.
    program.questions.text = "Splash";
    button("Edit event").click();
    locator.setCurrentTime(at(200), true);
    EXPECT_THAT(program.control().statusBar()->currentMessage().toStdString(),
                StartsWith("Event \"Splash\" at 2024-05-01 "));
    // The first attempt is declined and must leave the event alone. The question therefore appears
    // twice, but just one of the three events is deleted.
    program.questions.answer = false;
    press(Qt::Key_D, Qt::ControlModifier);
    program.questions.answer = true;
    press(Qt::Key_D, Qt::ControlModifier);
    EXPECT_FALSE(button("Edit event").isEnabled());
    const QString question = "Are you sure you want to delete the following event:\n\n  Name: Splash";
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("Please enter a name for this event", question, question));
    EXPECT_EQ(recordings.recordingInfo("run")->events.size(), 2);
}

TEST_F(FrameLocatorTest, SetsTheCurrentTimeAndRangeFromDialogs) {
    answerDialog([](DateTimeDialog& dialog) { dialog.setTime(at(120)); });
    button("Set the time").click();
    EXPECT_EQ(current(), 120);
    answerDialog([](DateTimeDialog& dialog) { dialog.setTime(at(200)); });
    button("Set the start time").click();
    // The current time of 120 is no longer visible and moves to the new start, which also sends it
    // out.
    EXPECT_EQ(range(), Span(200, 600));
    // The pictures follow.
    EXPECT_THAT(emittedTimes, ElementsAre(120, 200));
    answerDialog([](DateTimeDialog& dialog) { dialog.setTime(at(100)); });
    button("Set the stop time").click();
    EXPECT_EQ(range(), Span(200, 600));
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("Invalid time specified: Start time is greater than stop time."));
}

TEST_F(FrameLocatorTest, RangeEnteredFromAnEventTimeIncludesTheEvent) {
    // 3456 ticks are 345.6 microseconds. Neither three nor six decimal places can show this
    // completely, so the dialog loses a part of it.
    const Common::Timestamp event = at(120) + 3456;
    recordings.addEvent(event, false, "");
    const auto type = [event](DateTimeDialog& dialog) {
        auto* const edit = dialog.findChild<QDateTimeEdit*>();
        auto* const microseconds = dialog.findChild<QSpinBox*>();
        dialog.setTime(event);
        const QDateTime time = edit->dateTime();
        const int rest = microseconds ? microseconds->value() : 0;
        // Replaces the exact time that the dialog got from `setTime`. What is entered next is just
        // what was visible, as if a user had typed it.
        dialog.setTime(at(0));
        edit->setDateTime(time);
        if (microseconds)
            microseconds->setValue(rest);
    };
    for (const int precision : {3, 6})
        for (const bool isRelative : {false, true}) {
            Application::Settings settings = theApplication->settings();
            settings.TimestampPrecision = precision;
            settings.UseRelativeTime = isRelative;
            theApplication->setSettings(settings);
            // Each combination starts with the whole recording, so that the limits from the
            // previous one can't make a check pass.
            locator.setRange(at(0), at(600));
            for (const char* end : {"Set the start time", "Set the stop time"}) {
                answerDialog(type);
                button(end).click();
            }
            EXPECT_EQ(*locator.rangeStart(), event) << precision << isRelative;
            EXPECT_GE(*locator.rangeStop(), event) << precision << isRelative;
            // 10'000 ticks are a millisecond, the coarsest step that can be entered. The stop may
            // be later than the event by less than that, but never earlier.
            EXPECT_LT(*locator.rangeStop(), event + 10'000) << precision << isRelative;
        }
}

TEST(FrameLocator, RestoresTheCurrentTimeAfterARestart) {
    const auto open = [] {
        RecordingsManager& recordings = *theApplication->recordingsManager();
        recordings.addRecording("run", PlayedRecording::create("run", 60'001));
        theApplication->setPerspective(Application::ReviewPerspective, false);
        recordings.openRecording("run");
    };
    {
        // The program ends with this block, so the time has to be stored by then for the next
        // program to find it.
        const RunningProgram program;
        open();
        program.control().bottomPane()->frameLocator()->setCurrentTime(at(60), true);
    }
    const RunningProgram program(true);
    // A live camera is already acquiring when the recording is opened. That must not keep the
    // stored time from being restored.
    program.addCamera("Live");
    ASSERT_TRUE(theApplication->operationManager()->isAcquiring(0));
    open();
    EXPECT_EQ(secondsOf(program.control().bottomPane()->frameLocator()->currentTime()), 60);
}
