/*
 * Drives the benchmark page inside a running program with one fake camera and a temporary folder
 * as the recording target. The fixture opens the page by its keyboard shortcut, and the tests then
 * find its controls by text or tool tip. They cover the ways a run ends, a failed start, the
 * question asked before a recording in memory is given up, and the loading and saving of results.
 * Runs end asynchronously, so the tests wait until Start is enabled again.
 */
#include "application/drive_benchmark/benchmark_widget.h"
#include "application/engine/operation_manager.h"
#include "application/shell/right_pane.h"
#include "common/data/video_data_type.h"
#include "tests/application/recordings/played_recording.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/modules/fake_modules.h"
#include "tests/print_qt.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTextEdit>

using namespace Ostrel;
using namespace testing;

namespace {

// Members are created in the order of their declaration: the folder exists before the program
// starts and is removed only after the program has ended.
class BenchmarkWidgetTest : public Test {
protected:
    // Settings and the camera's format and period are in place before the camera is added. The
    // final wait lets a test click Start at once, because Qt ignores clicks on a disabled button.
    BenchmarkWidgetTest() {
        Application::Settings settings = theApplication->settings();
        settings.Record.FileSinkSettings = {{"fake export filter", folder.path(), 0, false, false}};
        settings.Record.MemoryLimit = 100; // other programs may use a lot of memory
        theApplication->setSettings(settings);
        fakeExportFilter.reset();
        fakeCamera("A").setFormat(RecordedFrames::dataType());
        fakeCamera("A").period = std::chrono::milliseconds(10);
        program.addCamera("A");
        program.control().cameras()->selectAllCameras();
        QCoreApplication::processEvents();
        QTest::keyClick(&program.control(), Qt::Key_M, Qt::ControlModifier);
        page = program.control().findChild<BenchmarkWidget*>();
        hasEnded();
    }
    QPushButton& button(const QString& text) const {
        for (QPushButton* button : page->findChildren<QPushButton*>())
            if (button->text() == text)
                return *button;
        throw std::runtime_error("no button");
    }
    // Compares only the start of the tool tip. The fallback text converts to the number 0, so a
    // check for a positive speed also fails if the field is missing.
    QString field(const QString& toolTip) const {
        for (const QLineEdit* field : page->findChildren<QLineEdit*>())
            if (field->toolTip().startsWith(toolTip))
                return field->text();
        return "no field";
    }
    QString results() const {
        for (const QTextEdit* text : page->findChildren<QTextEdit*>())
            if (text->toolTip() == "Benchmark results")
                return text->toPlainText();
        return "no text";
    }
    // Start is disabled during a run, so its return to the enabled state marks the end. Returns
    // false if the wait runs out.
    bool hasEnded() const {
        return waitFor([this] { return button("Start").isEnabled(); });
    }

    const QTemporaryDir folder;
    RunningProgram program;
    BenchmarkWidget* page = nullptr;
};

} // namespace

TEST_F(BenchmarkWidgetTest, StopsWhenThePageIsLeftOrARecordingStarts) {
    ASSERT_TRUE(page);
    // The recording comes last because it is still running after the loop, so another round would
    // start a benchmark during a recording.
    const std::function<void()> ends[] = {
        [this] { button("Stop").click(); },
        [this] { program.control().rightPane()->setPage(RightPane::Log); },
        [] { theApplication->operationManager()->startRecording(); },
    };
    for (const auto& end : ends) {
        program.control().rightPane()->setPage(RightPane::Benchmark);
        button("Start").click();
        EXPECT_FALSE(button("Start").isEnabled());
        end();
        EXPECT_TRUE(hasEnded());
        // Even a short run has a result.
        EXPECT_GT(field("Average").toDouble(), 0);
        EXPECT_THAT(results().toStdString(), HasSubstr("Average Write Speed: "));
    }
    EXPECT_TRUE(theApplication->operationManager()->isRecording(0));
    EXPECT_THAT(program.questions.shownTexts, IsEmpty());
}

TEST_F(BenchmarkWidgetTest, CanBeStartedAgainAfterFailingToStart) {
    ASSERT_TRUE(page);
    // Only the data behind the selected entry changes, so the page still shows a drive but starts
    // on a path that can't be used.
    for (QComboBox* box : page->findChildren<QComboBox*>())
        if (box->toolTip().startsWith("Select a drive"))
            box->setItemData(box->currentIndex(), "/missing");
    button("Start").click();
    // Nothing waits between the click and these checks, so the failure has to be reported and the
    // buttons restored within the click.
    EXPECT_THAT(program.questions.shownTexts, SizeIs(1));
    EXPECT_TRUE(button("Start").isEnabled());
    EXPECT_FALSE(button("Stop").isEnabled());
}

TEST_F(BenchmarkWidgetTest, OpensFromAReviewOnlyAfterConfirmation) {
    // The fixture has already opened the benchmark page. Leaving it makes the shortcut below a
    // real change of page.
    program.control().rightPane()->setPage(RightPane::Video);
    Application::Settings settings = theApplication->settings();
    settings.Record.UseMemoryRecording = true;
    theApplication->setSettings(settings);
    OperationManager& operations = *theApplication->operationManager();
    operations.startRecording();
    // The camera's counter is read under its mutex. The wait below compares it with the value at
    // its start: from 5 it goes on until at least 16, so the recording has time to receive frames
    // before it is stopped.
    const auto frames = [] {
        FakeCamera& camera = fakeCamera("A");
        const std::lock_guard lock(camera.mutex);
        return camera.nextValue;
    };
    ASSERT_TRUE(waitFor([&, first = frames()] { return frames() > first + 10; }));
    operations.stop(false);
    ASSERT_TRUE(waitFor([] { return theApplication->isReviewPerspective(); }));
    const auto isChecked = [this](const QString& page) {
        for (const QAction* action : program.control().rightPane()->findChildren<QAction*>())
            if (action->text() == page)
                return action->isChecked();
        return false;
    };
    // The recording in memory would be lost, so the user is asked first.
    program.questions.answer = false;
    QTest::keyClick(&program.control(), Qt::Key_M, Qt::ControlModifier);
    EXPECT_TRUE(theApplication->isReviewPerspective());
    // Declining must leave both the perspective and the page as they were, including the checked
    // action in the pane.
    EXPECT_FALSE(page->isVisible());
    EXPECT_TRUE(isChecked("Windows"));
    program.questions.answer = true;
    QTest::keyClick(&program.control(), Qt::Key_M, Qt::ControlModifier);
    EXPECT_TRUE(theApplication->isRecordPerspective());
    EXPECT_TRUE(page->isVisible());
    EXPECT_TRUE(isChecked("Benchmark"));
}

TEST_F(BenchmarkWidgetTest, PreservesAllDataWhenSavingALoadedResult) {
    ASSERT_TRUE(page);
    const auto contentOf = [](const QString& path) {
        QFile file(path);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    };
    // The result is saved over its own source, loaded again and saved under a second name. Equal
    // files show that another round trip changes nothing.
    const QString path = folder.filePath("a.bnc"), again = folder.filePath("b.bnc");
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    // The camera's name contains a comma, which also separates the camera's fields. At one byte
    // per pixel it needs 1920 * 1080 * 50 / 1048576 = 98.9 MB/s, between the minimum of 80 and the
    // average of 200, hence the warning below.
    file.write("[General]\nDrive=/mnt/away\nNumCameras=1\nAverageSpeed=200\nMinSpeed=80\n"
               "[Cameras]\n0=\"Left, top,1920,1080,8,0,0,50\"\n"
               "[mnt]\naway\\1\\Point=@Variant(\\0\\0\\0\\x1a@$\\0\\0\\0\\0\\0\\0@\\x7fH\\0\\0\\0\\0\\0)\n");
    // Closing flushes the buffered text, so that the page reads the whole file.
    file.close();
    page->loadResult(path);
    EXPECT_THAT(results().toStdString(), HasSubstr("WARNING"));
    page->saveResult(path);
    page->loadResult(path);
    page->saveResult(again);
    EXPECT_THAT(contentOf(path).toStdString(),
                AllOf(HasSubstr("Left, top,1920"), HasSubstr("Drive=/mnt/away"), HasSubstr("Point=")));
    EXPECT_EQ(contentOf(again), contentOf(path));
    EXPECT_THAT(program.questions.shownTexts, IsEmpty());

    // Loading a file that isn't a benchmark result doesn't change anything.
    page->loadResult("/proc/version");
    EXPECT_EQ(program.questions.shownTexts.size(), 1);
    EXPECT_EQ(field("Average"), "200.0");
    page->saveResult("/proc/result.bnc");
    EXPECT_EQ(program.questions.shownTexts.size(), 2);
}
