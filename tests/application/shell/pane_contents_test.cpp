/*
 * Checks what the program's panes, pages and dialogs show, and how they react to input. The tests
 * find widgets by type, text or frame instead of through accessors, then send events, emit signals
 * or click, and compare the visible result. Several go through all widgets of a window or of the
 * application, so a newly added label or button is checked without a change here.
 */
#include "application/engine/status_messages.h"
#include "application/shell/about_dialog.h"
#include "application/shell/left_pane.h"
#include "application/shell/left_pane_banner.h"
#include "application/shell/video_window_settings.h"
#include "application/shell/window_settings_page.h"
#include "tests/application/shell/running_program.h"
#include "tests/program_folder_lock.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QAction>
#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPushButton>
#include <QTextDocument>

using namespace Ostrel;

TEST(LeftPaneBanner, ShowsTheLeftPaneOnlyOnAPlainLeftClick) {
    RunningProgram program;
    VideoWindow& window = program.control();
    auto* banner = window.findChild<LeftPaneBanner*>();
    ASSERT_TRUE(banner);
    window.setLeftPaneVisible(false);
    EXPECT_TRUE(banner->isVisible());
    // Only the press is sent, straight to the banner, so the pane has to react without a release.
    const auto click = [&](Qt::MouseButton button, Qt::KeyboardModifiers modifiers) {
        QMouseEvent press(QEvent::MouseButtonPress, QPointF(5, 5), button, button, modifiers);
        QApplication::sendEvent(banner, &press);
        return window.leftPane()->isVisible();
    };
    // The rejected clicks come first, because the accepted one shows the pane and hides the
    // banner.
    EXPECT_FALSE(click(Qt::RightButton, Qt::NoModifier));
    EXPECT_FALSE(click(Qt::LeftButton, Qt::ShiftModifier));
    EXPECT_TRUE(click(Qt::LeftButton, Qt::NoModifier));
    EXPECT_FALSE(banner->isVisible());
}

/// HTML can read any file whose name it contains.
TEST(Widgets, ShowExternalTextAsPlainText) {
    RunningProgram program;
    // If this were shown as HTML, Qt could try to read /dev/zero, which never ends. The text is
    // used as a camera name, as a group name and in a log message, to reach different widgets.
    const QString markup = "Cam<img src=/dev/zero>";
    const CameraKey camera = program.addCamera(markup);
    program.cameras().addCameraGroup(markup, {camera});
    showMessage(Common::Log::Error, "Refused: " + markup.toStdString());
    QCoreApplication::processEvents();
    int labels = 0, toolTips = 0;
    for (const QWidget* widget : QApplication::allWidgets()) {
        const auto* label = qobject_cast<const QLabel*>(widget);
        if (label && label->text().contains("<img")) {
            ++labels;
            EXPECT_EQ(label->textFormat(), Qt::PlainText) << label->text().toStdString();
        }
        const QString toolTip = widget->toolTip();
        // Escaped markup counts too, because "img src" also occurs in "&lt;img src". The check
        // after it fails only for a tool tip with a real "<img" that Qt may take for HTML.
        toolTips += toolTip.contains("img src");
        EXPECT_FALSE(Qt::mightBeRichText(toolTip) && toolTip.contains("<img")) << toolTip.toStdString();
    }
    // Without these minimums, the test would also pass if the text appeared nowhere.
    EXPECT_GT(labels, 2);
    EXPECT_GT(toolTips, 2);
}

TEST(ControlWindow, NamesEachButtonForScreenReaders) {
    RunningProgram program;
    program.addCamera("Left");
    for (QAction* action : program.control().findChildren<QAction*>())
        if (action->text() == "Control Panel")
            action->trigger();
    QCoreApplication::processEvents();
    for (QAbstractButton* button : program.control().findChildren<QAbstractButton*>()) {
        // Qt's own button, which is only shown if a tool bar is too narrow.
        if (button->objectName() == "qt_toolbar_ext_button")
            continue;
        const QAccessibleInterface* const accessible = QAccessible::queryAccessibleInterface(button);
        EXPECT_NE(accessible->text(QAccessible::Name), "")
            << button->metaObject()->className() << " in " << button->parent()->metaObject()->className();
    }
}

TEST(WindowSettingsPage, RejectsEmptyAndDuplicateWindowNames) {
    RunningProgram program;
    VideoWindow::Settings settings;
    settings.control = false;
    settings.name = "Wall";
    program.windows().createWindow(settings);
    WindowSettingsPage page(&program.control());
    auto* edit = page.findChild<QLineEdit*>();
    struct Case {
        const char *typed, *message, *name;
    };
    const Case cases[] = {
        {"Wall", "A window with this name already exists! Please enter a different name", "Control"},
        {"  ", "Window name cannot be empty", "Control"},
        {"Wall 2", "", "Wall 2"},
    };
    for (const Case& expected : cases) {
        // QLineEdit sends textEdited only for changes by the user, not for setText, so the signal
        // is emitted by hand. The cases share one page: the first two leave the name "Control" in
        // place, and the third must also clear the message.
        emit edit->textEdited(expected.typed);
        QString message;
        for (const QLabel* label : page.findChildren<QLabel*>())
            if (label->frameShape() == QFrame::Box && !label->isHidden())
                message = label->text();
        EXPECT_EQ(message, expected.message);
        EXPECT_EQ(program.control().name(), expected.name);
    }
    EXPECT_EQ(RunningProgram::stored("Windows/1/Name"), "Wall 2");
}

TEST(AboutDialog, OpensDocumentsFromTheProgramFolder) {
    // The user guide has to be missing here, so that its button gives the error text. TestHelp
    // holds the same kind of lock while its link to the help is in this folder.
    const ProgramFolderLock withoutHelp;
    RunningProgram program;
    AboutDialog dialog(nullptr);
    QStringList buttons;
    for (QPushButton* button : dialog.findChildren<QPushButton*>()) {
        buttons += button->text();
        button->click();
    }
    const QString folder = QCoreApplication::applicationDirPath();
    // The order matters in both lists: findChildren returns the buttons in a fixed order, and each
    // click adds one text, so the first text belongs to "User Guide" and the other two are the
    // paths for "Release Notes" and "Licenses".
    EXPECT_EQ(buttons, QStringList({"User Guide", "Release Notes", "Licenses"})) << "There is no updater.";
    EXPECT_EQ(program.questions.shownTexts,
              QStringList({"The help file wasn't installed correctly.", folder + "/Docs/release_notes.pdf",
                           folder + "/Legal"}));
}
