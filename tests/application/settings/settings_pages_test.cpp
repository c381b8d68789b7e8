/*
 * Tests the settings pages inside the running program, from the control the user touches to the
 * value in the configuration file. Each fixture test opens the pages with show(), finds controls
 * by their text or tool tip, operates them, and compares the application settings or the stored
 * values. Changes are written at once, without a confirming button, so the tests also make sure
 * that merely viewing, scrolling or tabbing through the pages writes nothing. The last test starts
 * the program twice to see how an incomplete file is completed.
 */
#include "application/settings/settings_viewer.h"
#include "application/shell/right_pane.h"
#include "tests/application/shell/running_program.h"
#include "tests/mouse_input.h"

#include <gmock/gmock.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTabWidget>
#include <QTableWidget>
#include <QTemporaryDir>
#include <QTest>

using namespace Ostrel;
using namespace testing;

namespace {

// The helpers search the settings viewer anew on each call and return references into it. Tests
// that reopen the pages look their controls up again instead of keeping old references.
class SettingsPagesTest : public Test {
protected:
    void show() {
        RightPane& pane = *program.control().rightPane();
        // Leaving the settings first makes the second call a real page change, even if the
        // settings were already open. The controls then have to load their values again.
        pane.setPage(RightPane::Video);
        pane.setPage(RightPane::ApplicationSettings);
    }
    // Works on a copy and hands it back as a whole, so the application treats it as a change of
    // settings made outside the pages.
    static void change(const std::function<void(Application::Settings&)>& change) {
        Application::Settings settings = theApplication->settings();
        change(settings);
        theApplication->setSettings(settings);
    }

    // Returns the first control of the type that meets the condition, in the order of
    // findChildren(). Conditions have to be specific enough for the wanted control to come first.
    template <typename Control>
    Control& find(const std::function<bool(const Control&)>& isWanted) {
        for (Control* control : program.control().rightPane()->settingsViewer()->findChildren<Control*>())
            if (isWanted(*control))
                return *control;
        throw std::runtime_error("no such control");
    }
    // Compares the whole text, so that a short one such as "Enable" or "Add" doesn't match a
    // longer label.
    template <typename Button>
    Button& button(const char* text) {
        return find<Button>([=](const Button& button) { return button.text() == text; });
    }
    /// Finds a control by the beginning of its tool tip.
    template <typename Control>
    Control& control(const char* toolTip) {
        return find<Control>([=](const Control& control) { return control.toolTip().startsWith(toolTip); });
    }
    /// Enters a text as if it was typed.
    static void enter(QLineEdit& edit, const char* text) {
        edit.clear();
        // Unlike setText(), insert() lets the validator of the field refuse the text, as it would
        // refuse typed characters.
        edit.insert(text);
        // Qt emits this signal on Return only if the text is acceptable. Emitting it regardless
        // would test a path that typing can't reach.
        if (edit.hasAcceptableInput())
            emit edit.editingFinished();
    }
    static void pick(QComboBox& box, int index) {
        // Setting the index from code doesn't emit activated(), which Qt reserves for a choice
        // made by the user, so the next line emits it.
        box.setCurrentIndex(index);
        emit box.activated(index);
    }

    // Declared before the program, so the folder is created first and removed last, after the
    // program that uses its path has ended.
    const QTemporaryDir folder;
    RunningProgram program;
};

} // namespace

TEST_F(SettingsPagesTest, StoresEachChangeImmediatelyAndShowsItWhenReopened) {
    const std::pair<const char*, const char*> boxes[] = {
        {"Show Camera Wizard at Startup", "Application/UseCameraWizard"},
        {"Show Overview at Startup", "Application/ShowOverviewWizard"},
        {"Use Named Events", "Application/UseNamedEvents"},
        {"Use Named Recordings", "Application/UseNamedRecordings"},
        {"Show camera window on camera creation", "Application/ShowCameraWindowOnCreation"},
        {"Retain shown camera windows on startup", "Application/RetainCameraWindowsOnStartup"},
        {"Always fit video in window", "Application/AutoFit"},
        {"Use Relative Times for Recording", "Application/UseRelativeTime"},
        {"Open for review on record stop", "Record/OpenForReview"},
        {"Enable", "Record/UseMemoryRecording"},
        {"Loop", "Review/Continuous"},
        {"Start from beginning", "Review/StartFromBeginning"},
    };
    show();
    for (const auto& [text, key] : boxes) {
        auto& box = button<QCheckBox>(text);
        // The expected state comes from the file, not from a list of defaults, so the loop needs
        // no edit if a default changes.
        const bool before = RunningProgram::stored(key).toBool();
        EXPECT_EQ(box.isChecked(), before) << text;
        box.click();
        EXPECT_EQ(RunningProgram::stored(key).toBool(), !before) << text;
    }
    const std::pair<const char*, const char*> numbers[] = {
        {"Limit the percentage of memory", "Record/MemoryLimit"},
        {"Maximum frame rate", "Review/FrameRateLimit"},
        {"Real-time review speed", "Review/SpeedFactor"},
        {"The maximum number of seconds", "Review/TimeToDelay"},
        {"Number of digits", "Application/TimestampPrecision"},
    };
    for (const auto& [toolTip, key] : numbers) {
        control<QSpinBox>(toolTip).setValue(5);
        EXPECT_EQ(RunningProgram::stored(key), "5") << key;
    }
    const std::pair<const char*, const char*> choices[] = {{"Review mode", "Review/Mode"},
                                                           {"Analyze each", "Record/FrameDropLog"}};
    for (const auto& [toolTip, key] : choices) {
        pick(control<QComboBox>(toolTip), 1);
        EXPECT_EQ(RunningProgram::stored(key), "1") << key;
    }
    pick(control<QComboBox>("Set the policy"), 1);
    // The second entry of this list stores false, so the index isn't the stored value here, unlike
    // in the loop above.
    EXPECT_EQ(RunningProgram::stored("Application/ShowDriveUsageAsPercentFull"), "false");
    pick(control<QComboBox>("Choose what should happen"), 0);
    EXPECT_EQ(RunningProgram::stored("Record/MemoryOnRecordStop"), "0");
    control<QSpinBox>("Percent change in zoom").setValue(50);
    // The box shows a percentage but a factor is stored: 50 percent becomes 1 + 50 / 100 = 1.5.
    EXPECT_EQ(RunningProgram::stored("Application/ZoomAdjust"), "1.5");
    enter(control<QLineEdit>("Use the arrow keys"), "12.5");
    EXPECT_EQ(RunningProgram::stored("Review/StepInterval"), "12.5");
    enter(control<QLineEdit>("Limit the amount of memory"), "700");
    EXPECT_EQ(RunningProgram::stored("Record/MemoryLimitMB"), "700");
    // The duration is spread over several boxes, and this one is recognized by its unit. 2 minutes
    // are stored as 120 seconds.
    find<QSpinBox>([](const QSpinBox& box) { return box.suffix() == " min"; }).setValue(2);
    EXPECT_EQ(RunningProgram::stored("Record/RecordDurationSeconds"), "120");
    button<QRadioButton>("All Monitors").click();
    EXPECT_EQ(RunningProgram::stored("Application/AutoTileWindows"), "2");

    const Application::Settings changed = theApplication->settings();
    // A fresh object that is loaded from the file has to equal the settings in memory. This also
    // covers settings that have no line of their own above.
    Application::Settings stored;
    stored.load();
    EXPECT_EQ(stored, changed);
    show();
    for (const auto& [toolTip, key] : numbers)
        EXPECT_EQ(control<QSpinBox>(toolTip).value(), 5) << key;
    // Filling the reopened controls sets their values too, and that must not be taken for changes
    // by the user.
    EXPECT_EQ(theApplication->settings(), changed);

    button<QPushButton>("Restore Default Settings").click();
    EXPECT_FALSE(button<QCheckBox>("Loop").isChecked());
    EXPECT_EQ(control<QSpinBox>("Limit the percentage of memory").value(), 75);
    EXPECT_EQ(RunningProgram::stored("Review/FrameRateLimit"), "30");
    // The defaults are restored without a question, so a click by accident can't be taken back.
    // The test for Tab and Space below depends on this.
    EXPECT_THAT(program.questions.shownTexts, IsEmpty());
}

TEST_F(SettingsPagesTest, DoesNotChangeSettingsThatAreOnlyViewed) {
    // These values can't be shown exactly. The zoom factor 1.125 is 12.5 percent and appears as
    // 13, and the memory limit 95 appears as 90. If a page wrote back what it shows, the
    // comparison with the old settings would fail.
    change([this](Application::Settings& settings) {
        settings.ZoomAdjust = 1.125;
        settings.Record.MemoryLimit = 95;
        settings.Record.FileSinkSettings = {{"bitmap", folder.path(), 0, true, true}};
        settings.Review.RecordDirs[folder.path()] = true;
        settings.Export.Folder = "/somewhere";
    });
    const Application::Settings before = theApplication->settings();
    show();
    EXPECT_EQ(control<QSpinBox>("Percent change in zoom").value(), 13);
    EXPECT_EQ(control<QSpinBox>("Limit the percentage of memory").value(), 90);
    auto& step = control<QLineEdit>("Use the arrow keys");
    EXPECT_EQ(step.text(), "33.3333");
    // Qt also emits this when the focus leaves a field that wasn't edited, so it must not count as
    // a change.
    emit step.editingFinished();
    // The mouse wheel scrolls the page without changing the controls under the mouse.
    for (QWidget* control : program.control().findChildren<QWidget*>()) {
        // The loop covers the whole window, not just the settings. A spin box or list that took
        // the wheel would change its value while the user scrolls past it.
        const bool hasChoice = qobject_cast<QAbstractSpinBox*>(control) || qobject_cast<QComboBox*>(control);
        EXPECT_FALSE(hasChoice && !control->isHidden() && takesWheel(*control))
            << control->toolTip().toStdString();
    }
    EXPECT_EQ(theApplication->settings(), before);

    // A step of zero, a number with a separator, a word and an empty text must all leave the
    // stored step as it was.
    for (const char* text : {"0", "1,000", "fast", ""})
        enter(step, text);
    EXPECT_EQ(theApplication->settings(), before);
    enter(control<QLineEdit>("Limit the amount of memory"), "much");
    // The refused text doesn't leave the field empty: it shows 0 again.
    EXPECT_EQ(control<QLineEdit>("Limit the amount of memory").text(), "0");
}

TEST_F(SettingsPagesTest, DoesNotRestoreDefaultsOnTabAndSpace) {
    // The directory serves as a witness: restoring the defaults would remove it from the settings.
    change([&](Application::Settings& settings) { settings.Review.UserReviewDirs[folder.path()] = true; });
    show();
    program.control().rightPane()->settingsViewer()->showReviewSettings();
    // Keyboard focus needs an active window. Without it, the keys might not go to the table and
    // its neighbours.
    program.control().activateWindow();
    find<QTableWidget>([](const QTableWidget&) { return true; }).setFocus();
    // The focus widget is asked for again for each key: Tab goes to the table, and Space to
    // whatever Tab moved the focus to. A button there would be clicked by Space.
    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Space})
        QTest::keyClick(program.control().focusWidget(), key);
    EXPECT_TRUE(theApplication->reviewSettings().UserReviewDirs.contains(folder.path()));
}

TEST_F(SettingsPagesTest, DisablesConflictingOptions) {
    show();
    auto& memory = button<QCheckBox>("Enable");
    auto& restart = button<QCheckBox>("Auto Restart Recording");
    auto& size = control<QLineEdit>("Limit the amount of memory");
    EXPECT_FALSE(size.isEnabled());
    // Recording to memory and restarting automatically exclude each other, so either one disables
    // the other. The size of the memory can be edited only while memory recording is on.
    memory.click();
    EXPECT_FALSE(restart.isEnabled());
    EXPECT_TRUE(size.isEnabled());
    // Memory recording has to be switched off first, because the restart option is disabled until
    // then.
    memory.click();
    restart.click();
    EXPECT_FALSE(memory.isEnabled());

    auto& seconds = control<QSpinBox>("The maximum number of seconds");
    EXPECT_TRUE(control<QSpinBox>("Maximum frame rate").isEnabled());
    EXPECT_FALSE(seconds.isEnabled());
    // The second mode swaps the usable options: the frame rate no longer applies, while the speed
    // and the longest delay do.
    pick(control<QComboBox>("Review mode"), 1);
    EXPECT_FALSE(control<QSpinBox>("Maximum frame rate").isEnabled());
    EXPECT_TRUE(control<QSpinBox>("Real-time").isEnabled());
    EXPECT_TRUE(seconds.isEnabled());
    // The delay limit is on at first, so this click turns it off and the number of seconds loses
    // its use.
    button<QCheckBox>("Limit delay between consecutive frames").click();
    EXPECT_FALSE(seconds.isEnabled());
}

TEST_F(SettingsPagesTest, ResetsThePrecisionWhenTheTimeFormatChanges) {
    show();
    auto& digits = control<QSpinBox>("Number of digits");
    button<QRadioButton>("Julian").click();
    // Each time format has its own maximum and default: 10 and 6 digits for Julian, 6 and 3 for
    // UTC. The number of digits is reset to that default when the format changes.
    EXPECT_EQ(digits.maximum(), 10);
    EXPECT_EQ(digits.value(), 6);
    digits.setValue(8);
    EXPECT_EQ(RunningProgram::stored("Application/TimestampPrecision"), "8");
    QStringList decimals;
    // Counts the digits after the first point in each example. Just the last example can show the
    // 8 digits, while the others stop at 6.
    for (const QLabel* example :
         program.control().rightPane()->settingsViewer()->findChildren<QLabel*>("TimeLabel"))
        decimals += QString::number(example->text().section('.', 1).size());
    EXPECT_EQ(decimals.join(' '), "6 6 6 8");

    button<QRadioButton>("UTC").click();
    EXPECT_EQ(digits.maximum(), 6);
    EXPECT_EQ(digits.value(), 3);
    EXPECT_EQ(RunningProgram::stored("Application/TimeStringFormat"), "0");
}

TEST_F(SettingsPagesTest, DeletesOnlyReviewDirectoriesAddedByTheUser) {
    const QString recordings = folder.filePath("Recordings");
    change([&](Application::Settings& settings) {
        settings.Record.FileSinkSettings = {{"None", recordings}};
    });
    show();
    auto& table = find<QTableWidget>([](const QTableWidget&) { return true; });
    const auto rows = [&] {
        // Column 0 holds the check box, 1 the kind of directory and 2 its path, which is shortened
        // to the last folder. The result reads like "Record Recordings, Export Export".
        QStringList rows;
        for (int row = 0; row < table.rowCount(); ++row)
            rows += table.item(row, 1)->text() + ' ' + table.item(row, 2)->text().section('/', -1);
        return rows.join(", ");
    };
    EXPECT_EQ(rows(), "Record Recordings, Export Export");
    EXPECT_EQ(RunningProgram::stored("Export/Folder"), Application::directory(Application::Export));

    program.questions.folder = folder.path();
    // Built before the first click, so the same text is expected after both passes: adding a
    // directory twice must not create a second row.
    const QString added = rows() + ", User " + folder.path().section('/', -1);
    for (int i = 0; i < 2; ++i) {
        button<QPushButton>("Add").click();
        EXPECT_EQ(rows(), added);
    }
    for (int row = 0; row < 3; ++row) {
        // The cell is fetched in each pass and events are handled in between, so the loop doesn't
        // rely on a widget from before the last change.
        table.cellWidget(row, 0)->findChild<QCheckBox*>()->click();
        QCoreApplication::processEvents();
    }
    const Application::ReviewSettings review = theApplication->reviewSettings();
    // The fallback is true, so an entry that is missing instead of switched off fails the test as
    // well.
    EXPECT_FALSE(review.RecordDirs.value(recordings, true));
    EXPECT_FALSE(review.ExportDirEnable);
    EXPECT_FALSE(review.UserReviewDirs.value(folder.path(), true));

    // All rows are selected, yet just the user's row may go. The record and export rows follow
    // from other settings.
    table.selectAll();
    button<QPushButton>("Delete").click();
    EXPECT_EQ(rows(), "Record Recordings, Export Export");
    EXPECT_TRUE(theApplication->reviewSettings().UserReviewDirs.isEmpty());
}

TEST_F(SettingsPagesTest, UpdatesTheOverviewOptionWhenItChangesElsewhere) {
    show();
    change([](Application::Settings& settings) { settings.ShowOverviewWizard = true; });
    // The page isn't reopened here, so the check box has to follow the change while it is on
    // display.
    EXPECT_TRUE(button<QCheckBox>("Show Overview at Startup").isChecked());
    program.control().rightPane()->settingsViewer()->showReviewSettings();
    EXPECT_TRUE(control<QComboBox>("Review mode").isVisible());
}

TEST(SettingsPages, FirstChangeAddsMissingSettingsToOlderFiles) {
    { const RunningProgram program; }
    {
        // The first program has ended and left a full file behind. This block turns it into an
        // older one, with a speed that isn't a whole number and without one of the keys.
        ConfigurationFile file;
        file.setValue("Review/SpeedFactor", 150.7);
        file.remove("Export/ShowFormatConfig");
    }
    // This start has to keep the edited file, as the expected speed of 150 comes from the 150.7 in
    // it.
    const RunningProgram program(true);
    RightPane& pane = *program.control().rightPane();
    pane.setPage(RightPane::ApplicationSettings);
    for (QCheckBox* box : pane.settingsViewer()->findChildren<QCheckBox*>())
        if (box->text() == "Loop")
            box->click();
    EXPECT_EQ(RunningProgram::stored("Review/Continuous"), "true");
    // One click on another option saves the whole settings: 150.7 is cut to 150, not rounded to
    // 151, and the missing key returns with its default.
    EXPECT_EQ(RunningProgram::stored("Review/SpeedFactor"), "150");
    EXPECT_EQ(RunningProgram::stored("Export/ShowFormatConfig"), "true");
}
