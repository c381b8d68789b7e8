/*
 * Tests a camera's entry in the left pane with its panel of three tabs: Driver, Conversion and
 * Record. The fixture runs a complete program with one camera and looks up the entry's parts when
 * they are needed, because the panel and its tabs are created only when they are first opened.
 * Some tests build a second entry for the same camera, to see which state a new entry takes over.
 * Others change the name or the compression and check the effect on the camera and the messages.
 */
#include "application/cameras/camera_widget.h"

#include "application/cameras/camera_compression.h"
#include "application/cameras/camera_driver_widget.h"
#include "application/engine/operation_manager.h"
#include "application/engine/status_messages.h"
#include "application/shell/left_pane.h"
#include "application/shell/right_pane.h"
#include "common/system/general_exception.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_modules.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <QTabBar>
#include <QTest>
#include <QToolBar>

using namespace Ostrel;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

namespace {

class CameraWidgetTest : public testing::Test {
protected:
    CameraWidget& entry() {
        // The pane can hold entries of several cameras, so the key decides.
        for (CameraWidget* widget : program.control().leftPane()->findChildren<CameraWidget*>())
            if (widget->cameraKey() == key)
                return *widget;
        throw std::runtime_error("no entry");
    }
    // This is a toggle: a second call closes the panel again.
    void showPanel() {
        for (QAction* action : entry().findChild<QToolBar*>()->actions())
            if (action->text() == "Control Panel")
                action->trigger();
    }
    QTabBar& tabs() { return *entry().findChild<QTabBar*>(); }
    QPushButton& button(const QString& text) {
        // Ignores buttons on tabs that aren't selected. Visibility is judged relative to the
        // entry, so the window itself needn't be on the screen.
        for (QPushButton* found : entry().findChildren<QPushButton*>())
            if (found->text() == text && found->isVisibleTo(&entry()))
                return *found;
        throw std::runtime_error("no button");
    }
    CameraHandle camera() { return program.cameras().camera(key); }

    // The program must come first, because the other members are taken from it.
    RunningProgram program;
    VideoArea* const pictures = program.control().rightPane()->videoArea();
    const CameraKey key = program.addCamera("Left");
};

} // namespace

TEST_F(CameraWidgetTest, ReopensItsPanelOnTheLastUsedTab) {
    // There is no tab bar at all until the panel is opened for the first time.
    EXPECT_EQ(entry().findChild<QTabBar*>(), nullptr);
    showPanel();
    QStringList names;
    for (int tab = 0; tab < tabs().count(); ++tab)
        names += tabs().tabText(tab);
    EXPECT_EQ(names, (QStringList{"Driver", "Conversion", "Record"}));
    EXPECT_EQ(tabs().currentIndex(), 0);
    EXPECT_FALSE(entry().findChild<CameraDriverWidget*>()->isHidden());
    // The content of the last tab doesn't exist before the tab is selected.
    EXPECT_EQ(entry().findChild<CameraCompression*>(), nullptr);
    tabs().setCurrentIndex(2);
    EXPECT_TRUE(entry().findChild<CameraDriverWidget*>()->isHidden());

    // After a restart, the program would create this entry.
    const CameraWidget later(key, pictures);
    // The new entry opens its panel by itself, on tab 2.
    ASSERT_TRUE(later.findChild<QTabBar*>());
    EXPECT_EQ(later.findChild<QTabBar*>()->currentIndex(), 2);
    // Closes the panel. This is remembered too, so the next new entry has no tab bar.
    showPanel();
    EXPECT_FALSE(tabs().isVisible());
    EXPECT_EQ(CameraWidget(key, pictures).findChild<QTabBar*>(), nullptr);
}

TEST_F(CameraWidgetTest, HasNoToolBarInACameraGroup) {
    // The third argument makes this the entry of a group member.
    const CameraWidget member(key, pictures, 1);
    EXPECT_EQ(member.findChild<QToolBar*>(), nullptr);
    // No camera has this key.
    EXPECT_THROW(CameraWidget(key + 1, pictures), Common::GeneralException);
}

TEST_F(CameraWidgetTest, RejectsDuplicateNamesAndSpecialCharacters) {
    // Only needed so that its name is already taken.
    program.addCamera("Right");
    showPanel();
    auto& name = *entry().findChild<CameraDriverWidget*>()->findChild<QLineEdit*>();
    QStringList messages;
    QObject::connect(theApplication.get(), &Application::sigMessageLogged,
                     [&](Application::Status, const QString& text) { messages += text; });
    // The next attempt to rename the camera dismisses the messages.
    QObject::connect(theApplication.get(), &Application::sigMessagesDismissed, [&](quint64 topic) {
        if (topic == renameTopic)
            messages.clear();
    });
    // All cases but the last leave the name "Left", which the expected messages contain. Spaces at
    // the ends are removed, and an empty name is refused for the same reason as a special
    // character.
    const struct {
        const char* typed;
        const char* accepted;
        QString reason;
    } cases[] = {
        {"  Left ", "Left", {}},
        {"Right", "Left", "Ensure no other camera is using the same name."},
        {"", "Left", "Camera names cannot contain special characters."},
        {"Left#1", "Left", "Camera names cannot contain special characters."},
        {" Left 2-b_ ", "Left 2-b_", {}},
    };
    for (const auto& [typed, accepted, reason] : cases) {
        name.setText(typed);
        // `setText` doesn't emit this signal, so the test does it in place of the user. A refused
        // text is replaced in the field with the name that is still valid.
        emit name.editingFinished();
        EXPECT_EQ(name.text(), accepted) << typed;
        EXPECT_EQ(camera()->name(), accepted) << typed;
        EXPECT_EQ(messages.join('\n'), reason.isEmpty() ? "" : "Failed to rename camera 'Left'. " + reason)
            << typed;
    }
}

TEST_F(CameraWidgetTest, RestartsOnlyThisCameraWhenItsCompressionChanges) {
    const CameraKey other = program.addCamera("Right");
    QCoreApplication::processEvents();
    // Without a running acquisition, there would be no restart to observe.
    ASSERT_TRUE(theApplication->operationManager()->isAcquiring(key));
    showPanel();
    tabs().setCurrentIndex(2);
    auto& filters = *entry().findChild<QComboBox*>();
    EXPECT_EQ(filters.currentText(), "No compression");
    EXPECT_FALSE(button("Config...").isEnabled());
    // Selects the entry whose data begins with the module's name, or the first entry for an empty
    // name. `activated` is emitted by hand, because Qt emits it only when a user makes the choice.
    const auto choose = [&](const QString& module) {
        filters.setCurrentIndex(
            module.isEmpty() ? 0 : filters.findData(module, Qt::UserRole, Qt::MatchStartsWith));
        emit filters.activated(filters.currentIndex());
    };
    // Forgets the calls made so far, so that only those caused by the new filter count.
    fakeCamera("Left").calls.clear();
    fakeCamera("Right").calls.clear();
    choose("fake_codec");
    EXPECT_THAT(fakeCamera("Left").calls, Contains("sdEndRecord"));
    EXPECT_THAT(fakeCamera("Right").calls, Not(Contains("sdEndRecord")));
    // Together with the recorded call above, this shows that the camera was stopped and started
    // again.
    EXPECT_TRUE(theApplication->operationManager()->isAcquiring(key));
    EXPECT_TRUE(theApplication->operationManager()->isAcquiring(other));
    EXPECT_EQ(camera()->compressionFilterName(), filters.currentText());
    EXPECT_TRUE(button("Config...").isEnabled());

    // If a filter can't be opened, the previous selection is kept.
    choose("");
    // Set only for this one attempt, and restored before anything is checked.
    fakeCodec().opens = false;
    choose("fake_codec");
    fakeCodec().opens = true;
    EXPECT_EQ(filters.currentText(), "No compression");
    EXPECT_FALSE(button("Config...").isEnabled());
    // Exactly one message was shown to the user, so the successful choices before didn't cause
    // any.
    EXPECT_EQ(program.questions.shownTexts.size(), 1);
}
