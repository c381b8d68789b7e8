/*
 * Drives the left pane through its tool bar actions, menu and shortcuts, and checks the program's
 * state afterwards. The helpers look up an entry by its text and trigger it. Questions that the
 * program asks are answered from program.questions, whose answer or text has to be set before the
 * action is triggered.
 */
#include "application/shell/left_pane.h"
#include "tests/application/shell/running_program.h"

#include <gmock/gmock.h>

#include <QMenu>
#include <QTest>
#include <QToolBar>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

// Returns the first match, or null if no tool bar has the text. A test can use null to show that
// an entry is absent, but click needs an action that exists.
QAction* action(const QWidget& pane, const QString& text) {
    for (QToolBar* toolBar : pane.findChildren<QToolBar*>())
        for (QAction* action : toolBar->actions())
            if (action->text() == text)
                return action;
    return nullptr;
}

/// Triggers an action as a user does, who can't click a disabled one.
void click(QAction* action) {
    EXPECT_TRUE(action->isEnabled()) << action->text().toStdString();
    action->trigger();
}

/// Selects the entry in the menu of the button "Windows".
void addDisplayWindow(const QWidget& pane) {
    for (QMenu* menu : pane.findChildren<QMenu*>())
        for (QAction* action : menu->actions())
            if (action->text() == "New Display Window")
                action->trigger();
}

} // namespace

TEST(LeftPane, DeletesSelectedCamerasOnlyAfterConfirmation) {
    RunningProgram program;
    QAction* deleteCameras = action(*program.control().leftPane(), "Delete camera(s)");
    const CameraKey first = program.addCamera("First");
    const CameraKey second = program.addCamera("Second");
    // Nothing may be selected for the first click, which is to give the message about the missing
    // selection instead of a question.
    program.control().cameras()->deselectAllCameras();
    click(deleteCameras);
    program.control().cameras()->selectCamera(first, true);
    program.questions.answer = false;
    click(deleteCameras);
    EXPECT_TRUE(program.cameras().hasCamera(first));
    program.questions.answer = true;
    click(deleteCameras);
    EXPECT_FALSE(program.cameras().hasCamera(first));
    EXPECT_TRUE(program.cameras().hasCamera(second));
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("No cameras selected to delete!",
                            "Are you sure you want to delete all selected cameras?",
                            "Are you sure you want to delete all selected cameras?"));
}

TEST(LeftPane, RejectsEmptyAndDuplicateDisplayWindowNames) {
    RunningProgram program;
    const LeftPane& pane = *program.control().leftPane();
    // The control window already has the name "Control" and the second name is only spaces, so
    // just " Wall" adds a window and the count becomes 2. Its leading space is kept.
    for (const char* name : {"Control", "  ", " Wall"}) {
        program.questions.text = name;
        addDisplayWindow(pane);
    }
    ASSERT_EQ(program.windows().videoWindows().size(), 2);
    const VideoWindow* wall = program.windows().windowNamed(" Wall");
    ASSERT_TRUE(wall);
    EXPECT_EQ(action(*wall->leftPane(), "New camera"), nullptr);
    EXPECT_NE(action(*wall->leftPane(), "Cameras/Groups"), nullptr);
}

TEST(LeftPane, WidensOnlyForPagesThatNeedMoreSpace) {
    RunningProgram program;
    const LeftPane& pane = *program.control().leftPane();
    const auto showPage = [&](const QString& text) {
        click(action(pane, text));
        // Handling events can post new ones, such as further layout requests, so one pass may be
        // too few to reach the final width.
        for (int pass = 0; pass < 3; ++pass)
            QCoreApplication::processEvents();
        return pane.width();
    };
    theApplication->setPerspective(Application::ReviewPerspective, false);
    const int width = showPage("Cameras/Groups");
    EXPECT_GT(showPage("Export"), width);
    EXPECT_EQ(showPage("Cameras/Groups"), width);
}

TEST(LeftPane, SwitchesPerspectiveByShortcutWithOrWithoutShift) {
    const RunningProgram program;
    QCoreApplication::processEvents();
    // Each pass ends in the record perspective, so Ctrl+Alt+P has a switch to make in the second
    // pass too, now with Shift held.
    for (const Qt::KeyboardModifiers shift : {Qt::KeyboardModifiers(), {Qt::ShiftModifier}}) {
        const Qt::KeyboardModifiers modifiers = Qt::ControlModifier | Qt::AltModifier | shift;
        QTest::keyClick(&program.control(), Qt::Key_P, modifiers);
        EXPECT_TRUE(theApplication->isReviewPerspective());
        QTest::keyClick(&program.control(), Qt::Key_R, modifiers);
        EXPECT_TRUE(theApplication->isRecordPerspective());
    }
}
