/*
 * Drives the recordings page through its table, its actions and simulated keys, and checks the
 * result in the table, in the recordings manager and on disk. Tests create files, call load() so
 * that the manager scans the directories and the table is refilled from the event loop, then
 * select rows and trigger actions. Questions the program asks are answered in advance through
 * program.questions, which also collects the texts that were shown. Whatever changes the list
 * becomes visible in the table only after events were processed, so most checks of rows() follow
 * processEvents() or load().
 */
#include "application/engine/status_messages.h"
#include "application/recordings/recordings_table.h"
#include "application/recordings/recordings_widget.h"
#include "tests/application/recordings/library/library_test.h"
#include "tests/unresponsive_drive/unresponsive_drive.h"

#include <QAction>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QTest>
#include <QTimer>
#include <QToolButton>

#include <optional>

using namespace Ostrel;
using namespace testing;

namespace {

class RecordingsWidgetTest : public LibraryTest {
protected:
    RecordingsWidgetTest() { page.show(); }
    // Joins the first column from top to bottom, so that one comparison such as "c, b, a" checks
    // the content and the order of the table.
    QString rows() const {
        QStringList names;
        for (int row = 0; row < table.rowCount(); ++row)
            names += table.item(row, 0)->text();
        return names.join(", ");
    }
    void load() {
        recordings.loadRecordings();
        // The manager knows the recordings after the call above, but the table is filled later by
        // a queued event. Without this line the tests would look at the old rows.
        QCoreApplication::processEvents();
    }
    // Replaces the selection with the rows of the given names. All three cells of a row are
    // selected, as if the user had clicked the whole row; names that are not listed are ignored.
    void select(const QStringList& names) {
        table.clearSelection();
        for (int row = 0; row < table.rowCount(); ++row)
            for (int column = 0; column < 3; ++column)
                table.item(row, column)->setSelected(names.contains(table.item(row, 0)->text()));
    }
    QAction& action(const QString& text) const {
        for (QAction* action : page.findChildren<QAction*>())
            if (action->text() == text)
                return *action;
        // Throwing makes a test fail at once when an action's text has changed, instead of going
        // on without an action.
        throw std::runtime_error("no such action");
    }

    RecordingsWidget page;
    // Looked up inside page, so it has to be declared after it.
    RecordingsTable& table = *page.findChild<RecordingsTable*>();
};

} // namespace

TEST(RecordingsTable, ShowsSizesInDecimalUnits) {
    // The larger unit starts just above a round value, not at it: 1000 is still shown in bytes and
    // 1001 becomes 1.0 KB, just as 1'000'000 is still 1000.0 KB.
    const std::pair<quint64, const char*> sizes[] = {
        {999, "999 Bytes"},       {1000, "1000 Bytes"},  {1001, "1.0 KB"},
        {1'000'000, "1000.0 KB"}, {2'500'000, "2.5 MB"}, {3'200'000'000, "3.2 GB"},
    };
    for (const auto& [bytes, text] : sizes)
        EXPECT_EQ(RecordingsTable::sizeText(bytes), text);
}

TEST_F(RecordingsWidgetTest, ListsAndSortsRecordingsOfTheSelectedDirectory) {
    EXPECT_EQ(page.refresh(), 0);
    const QLabel& nothing = *page.findChild<QLabel*>();
    EXPECT_FALSE(nothing.isHidden());
    EXPECT_EQ(nothing.toolTip(), "No recordings in the following directories:\n" + path("Library"));

    for (const char* name : {"a.vl", "b.vl", "../Other/c.vl"})
        touch(name);
    // Sorted by size, not by its text.
    QFile::resize(path("Library/a.vl"), 2'500'000);
    // As text, "2.5 MB" would come before "300.0 KB". By size, b has to come before a.
    QFile::resize(path("Library/b.vl"), 300'000);
    // This recording has no file. It is known to the manager but must not appear in the rows
    // expected below.
    recordings.addRecording(MEMORY_RECORDING_KEY, boost::make_shared<RecordingInfo>());
    change([&](Application::Settings& settings) { settings.Review.UserReviewDirs[path("Other")] = true; });
    load();
    EXPECT_EQ(rows(), "c, b, a");
    table.sortByColumn(1, Qt::AscendingOrder);
    EXPECT_EQ(rows(), "c, b, a");
    table.sortByColumn(1, Qt::DescendingOrder);
    EXPECT_EQ(rows(), "a, b, c");

    // The filter takes the index of a directory, not its path. Both the rows and the text of the
    // combo box have to follow it.
    recordings.setReviewFilter(recordings.reviewDirectoryIndex(path("Other")));
    QCoreApplication::processEvents();
    EXPECT_EQ(rows(), "c");
    EXPECT_EQ(page.findChild<QComboBox*>()->currentText(), path("Other"));
}

TEST_F(RecordingsWidgetTest, RefillsTheTableOnceForManyChanges) {
    for (int i = 0; i < 200; ++i)
        touch(QString("run %1.vl").arg(i));
    int fills = 0;
    // The model emits this signal once for each block of inserted rows. Adding the 200 rows one at
    // a time would count 200 fills.
    QObject::connect(table.model(), &QAbstractItemModel::rowsInserted, [&] { ++fills; });
    load();
    EXPECT_EQ(table.rowCount(), 200);
    EXPECT_EQ(fills, 1);
}

TEST_F(RecordingsWidgetTest, EnablesActionsThatApplyToTheSelection) {
    for (const char* name : {"a.vl", "b.vl"})
        touch(name);
    load();
    // Lists the enabled actions in the fixed order of the array, so a single string describes the
    // state of all seven.
    const auto enabled = [&] {
        QStringList texts;
        for (const char* text :
             {"Open", "Open Recording Folder", "Delete", "Delete All", "Rename", "Select None", "Refresh"})
            if (action(text).isEnabled())
                texts += text;
        return texts.join(", ");
    };
    EXPECT_EQ(enabled(), "Delete All, Refresh");
    select({"a"});
    EXPECT_EQ(enabled(), "Open, Open Recording Folder, Delete, Delete All, Rename, Select None, Refresh");
    select({"a", "b"});
    // Opening, showing the folder and renaming need exactly one recording, so a second selected
    // row disables them while Delete stays available.
    EXPECT_EQ(enabled(), "Delete, Delete All, Select None, Refresh");
    action("Select None").trigger();
    EXPECT_THAT(table.selectedItems(), IsEmpty());
    EXPECT_EQ(enabled(), "Delete All, Refresh");
}

TEST_F(RecordingsWidgetTest, DeletesOnlyTheSelectionWhenSpaceIsPressedTwice) {
    for (const char* name : {"a.vl", "b.vl"})
        touch(name);
    load();
    page.activateWindow();
    select({"a"});
    // An action can be shown by several widgets, for example a menu and a button. The space key
    // has to go to the tool button.
    for (QWidget* button : action("Delete").associatedWidgets())
        if (qobject_cast<QToolButton*>(button))
            button->setFocus();
    // Every question is confirmed, so a second key press that reached Delete All would remove b.vl
    // as well.
    program.questions.answer = true;
    // When there is nothing left to delete, the button passes the focus on.
    for (int i = 0; i < 2; ++i) {
        // The focus is looked up again in each round, because the second press must go to wherever
        // the first one left it.
        QTest::keyClick(page.focusWidget(), Qt::Key_Space);
        QCoreApplication::processEvents();
    }
    EXPECT_THAT(onDisk(), ElementsAre("b.vl"));
}

TEST_F(RecordingsWidgetTest, RenamesARecordingWhenItsCellIsEdited) {
    // The folder and the file both carry the recording's name, and a rename has to change both, as
    // the paths checked below show.
    touch("R1/Ostrel Video Library/R1.vl");
    load();
    const QStringList before = onDisk();
    for (const char* invalidName : {"Run.1", "", "R1"}) {
        table.item(0, 0)->setText(invalidName);
        EXPECT_EQ(rows(), "R1") << invalidName;
        EXPECT_EQ(onDisk(), before);
    }
    // Three names but two messages: the cell already reads "R1" when "R1" is set, and Qt reports
    // no change for equal text.
    EXPECT_EQ(messages.size(), 2);

    quint64 dismissedTopic = 0;
    // Context of the connection below. It is destroyed before dismissedTopic, which ends the
    // connection while the variable still exists.
    const QObject listener;
    QObject::connect(theApplication.get(), &Application::sigMessagesDismissed, &listener,
                     [&](quint64 topic) { dismissedTopic = topic; });
    // The trailing space is dropped, so key, row and file are all named "Run 1". A successful
    // rename also dismisses the messages about earlier failed ones.
    table.item(0, 0)->setText("Run 1 ");
    QCoreApplication::processEvents();
    EXPECT_EQ(dismissedTopic, renameTopic);
    EXPECT_THAT(table.selectedKeys(), ElementsAre("Run 1"));
    EXPECT_EQ(rows(), "Run 1");
    EXPECT_THAT(onDisk(), Contains("Run 1/Ostrel Video Library/Run 1.vl"));
    // The new row can be edited like the old one.
    select({"Run 1"});
    program.questions.text = "R2";
    action("Rename").trigger();
    QCoreApplication::processEvents();
    table.item(0, 0)->setText("R3");
    QCoreApplication::processEvents();
    EXPECT_THAT(onDisk(), Contains("R3/Ostrel Video Library/R3.vl"));

    // If a slow drive reports a recording while the user is editing a name, the user can continue.
    table.editItem(table.item(0, 0));
    // QPointer becomes null when the editor is deleted, so the second assertion below proves that
    // the reload left the open editor alone.
    QPointer<QLineEdit> entry = table.findChild<QLineEdit*>();
    ASSERT_TRUE(entry);
    touch("late.vl");
    load();
    ASSERT_TRUE(entry);
    entry->setText("R4");
    // Return commits the name. The wait then covers both the rename and the row of late.vl, which
    // was found during the edit.
    QTest::keyClick(entry, Qt::Key_Return);
    EXPECT_TRUE(waitFor([this] { return rows() == "late, R4"; }));
}

TEST_F(RecordingsWidgetTest, SelectsByFirstLetterAndRenamesWithF2) {
    for (const char* name : {"ball.vl", "drop.vl"})
        touch(name);
    load();
    table.setCurrentItem(table.item(0, 0));
    // The letter has to move to the matching row. If any key could start editing, it would open an
    // editor in "ball" instead.
    QTest::keyClick(&table, Qt::Key_D);
    EXPECT_EQ(table.currentItem()->text(), "drop");
    EXPECT_FALSE(table.findChild<QLineEdit*>());
    QTest::keyClick(&table, Qt::Key_F2);
    EXPECT_TRUE(table.findChild<QLineEdit*>());
}

TEST_F(RecordingsWidgetTest, KeepsTheSelectionAfterAReloadOrRename) {
    for (const char* name : {"a.vl", "b.vl", "c.vl"})
        touch(name);
    load();
    select({"a", "c"});
    // The additional row can shift the others, so the selection has to follow the recordings' keys
    // and not their row numbers.
    touch("aa.vl");
    load();
    EXPECT_THAT(table.selectedKeys(), ElementsAre("a", "c"));
    select({"b"});
    program.questions.text = "renamed";
    action("Rename").trigger();
    QCoreApplication::processEvents();
    EXPECT_THAT(table.selectedKeys(), ElementsAre("renamed"));
}

/// The table is filled before the renamed recording has been opened again.
TEST_F(RecordingsWidgetTest, DoesNotReselectARenamedRecordingOnReload) {
    // Unlike the tests that only touch files, this one needs a recording with a frame, because it
    // is opened.
    for (const char* name : {"a.vl", "b.vl"})
        record(name, {1});
    load();
    ASSERT_TRUE(recordings.openRecording("a"));
    select({"a"});
    program.questions.text = "renamed";
    {
        std::optional<UnresponsiveDrive> drive;
        // Declared after drive and therefore destroyed first, which removes the connection and the
        // pending timer before drive goes away.
        const QObject listener;
        QObject::connect(&recordings, &RecordingsManager::sigRecordingAdded, &listener, [&] {
            // Runs as soon as the renamed recording is added. From here the folder does not
            // respond until the timer fires, which delays opening it again and leaves time for the
            // table to be filled.
            drive.emplace(path("Library").toStdString());
            QTimer::singleShot(200, &listener, [&] { drive.reset(); });
        });
        action("Rename").trigger();
    }
    EXPECT_EQ(recordings.activeRecordingKey(), "renamed");
    EXPECT_THAT(table.selectedKeys(), ElementsAre("renamed"));
    // If the renamed key were still remembered for selection, the reload would select it again
    // instead of keeping b.
    select({"b"});
    load();
    EXPECT_THAT(table.selectedKeys(), ElementsAre("b"));
}

TEST_F(RecordingsWidgetTest, DeleteAllKeepsRecordingsHiddenByTheFilter) {
    for (const char* name : {"a.vl", "b.vl", "../Other/c.vl"})
        touch(name);
    change([&](Application::Settings& settings) { settings.Review.UserReviewDirs[path("Other")] = true; });
    load();
    recordings.setReviewFilter(recordings.reviewDirectoryIndex(path("Library")));
    QCoreApplication::processEvents();
    program.questions.answer = true;
    action("Delete All").trigger();
    // The number counts the listed rows: a and b, but not c, which the filter hides.
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("Are you absolutely sure that you want to delete all 2 listed recordings?"));
    EXPECT_THAT(onDisk(), IsEmpty());
    EXPECT_TRUE(recordings.containsRecording("c"));
    page.refresh();
    EXPECT_EQ(page.findChild<QLabel*>()->toolTip(),
              "No recordings in the following directories:\n" + path("Library"));

    recordings.setReviewFilter(recordings.reviewDirectoryIndex(path("Other")));
    QCoreApplication::processEvents();
    // Refusing keeps c for the next step. With one recording listed, Delete All names it and its
    // path instead of giving a number.
    program.questions.answer = false;
    action("Delete All").trigger();
    EXPECT_EQ(program.questions.shownTexts.back(),
              "Are you absolutely sure that you want to delete recording \"c\"?\n\n" + path("Other/c.vl"));
    // The recording no longer exists. The table will be filled in a moment.
    QFile::remove(path("Other/c.vl"));
    // Events are deliberately not processed here, so the row of c outlives its entry in the
    // manager. The question then falls back to the key and has no path to show.
    recordings.loadRecordings();
    action("Delete All").trigger();
    EXPECT_EQ(program.questions.shownTexts.back(),
              "Are you absolutely sure that you want to delete recording \"[Recording Key: c]\"?");
}

TEST_F(RecordingsWidgetTest, ShowsTheOpenRecordingInBold) {
    record("a.vl", {2});
    record("b.vl", {2});
    load();
    const auto bold = [&] {
        QStringList names;
        // Looks at all rows, so opening b passes only if a is no longer bold.
        for (int row = 0; row < table.rowCount(); ++row)
            if (table.item(row, 0)->font().bold())
                names += table.item(row, 0)->text();
        return names.join(", ");
    };
    for (const char* name : {"a", "b"}) {
        select({name});
        action("Open").trigger();
        EXPECT_EQ(recordings.activeRecordingKey(), name);
        EXPECT_EQ(bold(), name);
    }
    recordings.closeActiveRecording();
    EXPECT_EQ(bold(), "");
}

TEST_F(RecordingsWidgetTest, WarnsIfTheRecordingFolderDoesNotExist) {
    touch("D/E/m.vl");
    load();
    select({"m"});
    action("Open Recording Folder").trigger();
    // Removes E along with D, so the same action now has to warn. The first text expected below is
    // the folder that was opened before.
    QDir(path("Library/D")).removeRecursively();
    action("Open Recording Folder").trigger();
    const QString missingFolder = path("Library/D/E");
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre(missingFolder, "Folder \"" + missingFolder + "\" does not exist!"));
}

TEST_F(RecordingsWidgetTest, DeletesRecordingsOnlyAfterConfirmation) {
    for (const char* name : {"a.vl", "b.vl", "c.vl"})
        touch(name);
    load();
    select({"a"});
    action("Open Recording Folder").trigger();
    program.questions.answer = false;
    action("Delete").trigger();
    EXPECT_THAT(
        program.questions.shownTexts,
        ElementsAre(path("Library"), "Are you absolutely sure that you want to delete recording \"a\"?\n\n" +
                                         path("Library/a.vl")));
    // The refused question must leave all three files in place.
    EXPECT_THAT(onDisk(), SizeIs(3));

    program.questions.answer = true;
    select({"a", "c"});
    action("Delete").trigger();
    QCoreApplication::processEvents();
    EXPECT_EQ(rows(), "b");
    EXPECT_THAT(onDisk(), ElementsAre("b.vl"));
    action("Delete All").trigger();
    QCoreApplication::processEvents();
    EXPECT_EQ(rows(), "");
}
