/*
 * Tests the widget that represents a camera group in the left pane: its buttons, its list of
 * members, and how the group is renamed and deleted. The tests operate the tool bar and the menu
 * as a user would, and `program.questions` supplies the answers to the questions that follow. The
 * menu blocks while it is open, so the choice of an item is queued before the menu is opened.
 */
#include "application/cameras/camera_group_widget.h"
#include "application/cameras/camera_widget.h"
#include "application/engine/status_messages.h"
#include "application/shell/left_pane.h"
#include "tests/application/shell/running_program.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QApplication>
#include <QMenu>
#include <QTest>
#include <QTimer>
#include <QToolBar>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

std::vector<CameraGroupWidget*> groupWidgets(const RunningProgram& program) {
    // Deletes the widgets that are only scheduled for deletion. Otherwise the widget of a deleted
    // group could still be found and counted.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const auto found = program.control().leftPane()->findChildren<CameraGroupWidget*>();
    return {found.begin(), found.end()};
}

QAction* button(const CameraGroupWidget& group, const QString& text) {
    for (QAction* action : group.findChild<QToolBar*>()->actions())
        if (action->text() == text)
            return action;
    // The text must match exactly, otherwise the result is null.
    return nullptr;
}

/// Opens the group's menu and selects an item. The menu doesn't return until then.
void choose(const CameraGroupWidget& group, const QString& item) {
    // Queued first, so that it runs in the event loop of the open menu. The lambda has its own
    // copy of the text.
    QTimer::singleShot(0, [item] {
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        for (QAction* action : menu->actions())
            if (action->text() == item)
                menu->setActiveAction(action);
        // Return triggers the item that was made active above, which also closes the menu.
        QTest::keyClick(menu, Qt::Key_Return);
    });
    button(group, "Menu")->trigger();
}

} // namespace

TEST(CameraGroupWidget, ShowsAndSelectsItsCameras) {
    RunningProgram program;
    const CameraKey a = program.addCamera("A");
    const CameraKey b = program.addCamera("B");
    const CameraKey c = program.addCamera("C");
    const std::uint64_t group = program.cameras().addCameraGroup("Group", {a, c});
    const CameraGroupWidget& widget = *groupWidgets(program).at(0);
    const VideoWindow& window = program.control();

    button(widget, "Show group's camera windows")->trigger();
    EXPECT_THAT(window.cameras()->visibleCameras(), ElementsAre(a, c));
    button(widget, "Select cameras in group")->trigger();
    EXPECT_THAT(window.cameras()->selectedCameras(), ElementsAre(a, c));

    // Cameras that are added while the list is collapsed appear when it is expanded.
    program.cameras().cameraGroup(group)->addCamera(b, false);
    const auto members = widget.findChildren<CameraWidget*>();
    ASSERT_EQ(members.size(), 3);
    // The new entry already exists, but is hidden as long as the list is collapsed.
    EXPECT_FALSE(members[2]->isVisible());
    button(widget, "Show camera list")->trigger();
    EXPECT_TRUE(members[2]->isVisible());

    // An empty group has no windows to show, so the button is disabled.
    program.cameras().cameraGroup(group)->removeCameras({a, b, c}, false);
    EXPECT_FALSE(button(widget, "Show group's camera windows")->isEnabled());
}

TEST(CameraGroupWidget, RejectsDuplicateNamesAndSpecialCharacters) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    const CameraGroup::Handle group =
        program.cameras().cameraGroup(program.cameras().addCameraGroup("Left", {camera}));
    // A camera can belong to several groups. This second group only exists so that its name is
    // taken.
    program.cameras().addCameraGroup("Right", {camera});
    const CameraGroupWidget& widget = *groupWidgets(program).at(0);

    QStringList messages;
    QObject::connect(theApplication.get(), &Application::sigMessageLogged,
                     [&](Application::Status, const QString& text) { messages += text; });
    // The next attempt to rename the group dismisses the messages.
    QObject::connect(theApplication.get(), &Application::sigMessagesDismissed, [&](quint64 topic) {
        // Messages on other topics don't count as an attempt to rename, so they leave the list
        // alone.
        if (topic == renameTopic)
            messages.clear();
    });
    const QString special = "Camera group names cannot contain special characters.";
    const QString taken = "Ensure no other camera group is using the same name.";
    // The steps run in this order on the same group, and `name` is its name afterwards. No text at
    // all means that the prompt was cancelled. Spaces at the ends are removed, so " " becomes an
    // empty name, which is refused like a special character. The only real change comes last,
    // because the expected messages contain the old name.
    const struct {
        std::optional<QString> entered;
        QString name;
        QString message;
    } cases[] = {
        {{}, "Left", {}},
        {" Left ", "Left", {}},
        {"A.B", "Left", special},
        {" ", "Left", special},
        {"Gr\u00fcn", "Left", special},
        {"Right", "Left", taken},
        {" Far_left-1 ", "Far_left-1", {}},
    };
    for (const auto& step : cases) {
        program.questions.text = step.entered;
        choose(widget, "Rename group");
        EXPECT_EQ(group->name(), step.name);
        // An accepted name or a cancelled prompt must leave no message, not even one from an
        // earlier step.
        EXPECT_EQ(messages.join('\n'),
                  step.message.isEmpty() ? "" : "Failed to rename camera group 'Left'. " + step.message);
    }
    // The tool tip follows the new name.
    EXPECT_EQ(widget.toolTip(), "\"Far_left-1\" Camera Group");
}

TEST(CameraGroupWidget, DeletesTheGroupOnlyAfterConfirmation) {
    RunningProgram program;
    program.cameras().addCameraGroup("Left", {program.addCamera("A")});
    program.questions.answer = false;
    choose(*groupWidgets(program).at(0), "Delete group");
    // The group survives a refusal. The count is reliable because the helper carries out pending
    // deletions first.
    EXPECT_EQ(groupWidgets(program).size(), 1);
    program.questions.answer = true;
    choose(*groupWidgets(program).at(0), "Delete group");
    EXPECT_EQ(groupWidgets(program).size(), 0);
    EXPECT_EQ(program.questions.shownTexts.last(), "Are you sure you want to delete camera group \"Left\"?");
}
