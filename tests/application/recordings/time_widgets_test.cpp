/*
 * Checks how times are converted, typed and limited when the user picks a moment or a duration in
 * a recording. TimeRange maps positions to times and back. DateTimeDialogTest opens the dialog on
 * a range with odd tick counts, replaces its text, clicks the button and compares the exact ticks,
 * because the text has fewer digits than the time. The last test drives the spin boxes of
 * TimeEntryWidget and watches its change signal.
 */
#include "application/recordings/date_time_dialog.h"
#include "application/recordings/time_entry_widget.h"
#include "application/recordings/time_range.h"
#include "tests/application/shell/running_program.h"
#include "tests/print_qt.h"

#include <gmock/gmock.h>

#include <QDateTimeEdit>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>

using namespace Ostrel;
using namespace testing;

TEST(TimeRange, ConvertsBetweenPositionsAndTimes) {
    const TimeRange range{Common::Timestamp(1000), Common::Timestamp(2000)};
    // One position is 1000 / 300 ticks wide and the time is rounded up: position 1 gives 1003.33,
    // so 1004. Positions outside 0 to 300 yield the nearest end.
    const std::pair<int, std::int64_t> positions[] = {{-5, 1000},  {0, 1000},   {1, 1004},  {150, 1500},
                                                      {299, 1997}, {300, 2000}, {999, 2000}};
    for (const auto& [position, time] : positions)
        EXPECT_EQ(range.timeAt(position, 300).ticks(), time) << position;
    EXPECT_EQ(range.positionOf(Common::Timestamp(1500), 300), 150);
    // An empty range has no length to divide by, so the middle of the 300 positions is returned.
    EXPECT_EQ((TimeRange{range.start, range.start}.positionOf(range.start, 300)), 150);
}

namespace {

/// These times have fractions of a millisecond, like the ends of a recording.
constexpr Common::Timestamp lower(133590447125006543);
constexpr Common::Timestamp upper = lower + 3600 * Common::Timestamp::ticksPerSecond + 6789;

class DateTimeDialogTest : public Test {
protected:
    /// Returns the time after replacing the text of the field with `text`, or 0 if the time is rejected.
    std::int64_t entered(const char* text, Common::OptTimestamp initial, bool relative = false,
                         bool showMicroseconds = false) {
        DateTimeDialog dialog(nullptr, "Enter time", initial, showMicroseconds, lower, upper, relative);
        auto* edit = dialog.findChild<QDateTimeEdit*>();
        if (text)
            edit->findChild<QLineEdit*>()->setText(text);
        shown = edit->text();
        // The dialog isn't executed, so its result stays Rejected unless this click accepts the
        // time.
        dialog.findChild<QPushButton*>()->click();
        return dialog.result() == QDialog::Accepted ? dialog.time().ticks() : 0;
    }

    RunningProgram program;
    QString shown;
};

} // namespace

TEST_F(DateTimeDialogTest, AcceptsOnlyTimesWithinTheRecording) {
    Application::Settings settings = theApplication->settings();
    settings.TimeStringFormat = Application::Settings::Utc;
    theApplication->setSettings(settings);
    // If the text isn't changed, the result is the exact time.
    EXPECT_EQ(entered(nullptr, lower), lower.ticks());
    // The lower limit lies 500.6543 ms after a full second, which the text rounds to .501.
    EXPECT_EQ(shown, "2024-May-1 13:45:12.501");
    EXPECT_EQ(entered(nullptr, upper), upper.ticks());
    EXPECT_EQ(entered(nullptr, lower + 12'345, true, true), (lower + 12'345).ticks());
    EXPECT_EQ(entered("2024-May-1 13:45:12.501", upper), lower.ticks());
    // The latest time that is displayed like this.
    EXPECT_EQ(entered("2024-May-1 13:45:12.502", upper), 133590447125024999);
    EXPECT_THAT(program.questions.shownTexts, IsEmpty());
    EXPECT_EQ(entered("2024-May-1 13:45:12.500", lower), 0);
    EXPECT_EQ(entered("2024-May-1 14:45:12.502", lower), 0);
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("Invalid time specified", "Invalid time specified"));
}

TEST_F(DateTimeDialogTest, AcceptsTimesRelativeToTheStart) {
    // 90.25 s are 902'500'000 ticks. The other 9'994 stay below the 10'000 ticks of one
    // millisecond.
    EXPECT_EQ(entered("00:01:30.250", lower, true), (lower + 902'509'994).ticks());
    EXPECT_EQ(entered(nullptr, upper, true), upper.ticks());
    // Relative times are cut off, not rounded, or the 6789 ticks after the hour would show as
    // .001.
    EXPECT_EQ(shown, "01:00:00.000");
    EXPECT_EQ(entered("01:00:00.000", lower, true), upper.ticks());
    // This is 10'000 ticks after the hour, but the limit is 6789 ticks after it.
    EXPECT_EQ(entered("01:00:00.001", lower, true), 0);
}

TEST(TimeEntryWidget, KeepsTheTimeWithinItsLimits) {
    TimeEntryWidget entry(7'200'000, 5000, true);
    int changes = 0;
    QObject::connect(&entry, &TimeEntryWidget::sigChanged, [&] { ++changes; });
    entry.setMilliseconds(3'725'042);
    EXPECT_EQ(entry.milliseconds(), 3'725'042);
    EXPECT_EQ(changes, 0);
    QStringList texts;
    const QList<QSpinBox*> boxes = entry.findChildren<QSpinBox*>();
    for (const QSpinBox* box : boxes)
        texts += box->text();
    EXPECT_THAT(texts, ElementsAre("1 hr", "2 min", "5 sec", "42 ms"));

    entry.setMilliseconds(0);
    EXPECT_EQ(entry.milliseconds(), 5000);
    boxes[2]->setValue(0);
    EXPECT_EQ(entry.milliseconds(), 5000);
    // Setting the time from code is silent, but an edit in a box is reported even if the limit
    // undoes it.
    EXPECT_EQ(changes, 1);
    boxes[0]->setValue(2);
    // 2 hr and 5 sec would be 7'205'000 ms, which exceeds the maximum.
    EXPECT_EQ(entry.milliseconds(), 7'200'000);
    EXPECT_EQ(TimeEntryWidget(0, 0, false).findChildren<QSpinBox*>()[0]->maximum(), 99);
}
