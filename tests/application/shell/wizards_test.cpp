/*
 * Operates the wizards for cameras and camera groups as a user would, then checks the created
 * objects, the stored settings and the messages shown. Each wizard runs modally, so its steps are
 * queued first and run inside the wizard's own event loop, while the test waits for the result.
 * Driver descriptions are files in the program folder that the tests share, so a test that writes
 * one, or relies on there being none, holds a ProgramFolderLock.
 */
#include "application/shell/new_camera_group_wizard.h"
#include "application/shell/new_camera_wizard.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_modules.h"
#include "tests/program_folder_lock.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QTimer>
#include <QWizard>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

/// Uses the wizard that `call` shows. If it is still open after `steps`, it is canceled.
template <typename Call>
auto withWizard(std::function<void(QWizard&)> steps, Call call) {
    // `call` blocks until the wizard closes, so the steps have to be queued before it. The timer
    // fires in the wizard's event loop, when the wizard is the active modal widget.
    QTimer::singleShot(0, qApp, [steps] {
        auto* wizard = qobject_cast<QWizard*>(QApplication::activeModalWidget());
        ASSERT_TRUE(wizard);
        steps(*wizard);
        // A wizard that was finished is hidden by now. One that is still open, perhaps because a
        // step failed, would keep `call` from ever returning.
        if (wizard->isVisible())
            wizard->reject();
    });
    return call();
}

// Finds a widget by its type and its position among the children of the current page. The search
// is recursive, so it also finds parts of other widgets, such as the line edit inside a spin box.
// Call it again after changing the page.
template <typename Widget>
Widget& onPage(QWizard& wizard, int number = 0) {
    return *wizard.currentPage()->findChildren<Widget*>().at(number);
}

/// A driver description next to a scripted driver, for one test.
class DriverDescription {
public:
    explicit DriverDescription(const QByteArray& text) {
        EXPECT_TRUE(m_file.open(QFile::WriteOnly));
        m_file.write(text);
        m_file.close();
    }
    ~DriverDescription() { m_file.remove(); }

private:
    // Declared before the file, so the lock is held before the text is written and released only
    // after the file is removed.
    ProgramFolderLock m_lock;
    QFile m_file{QCoreApplication::applicationDirPath() + "/DeviceDrivers/fake_frame_camera.inf"};
};

} // namespace

TEST(NewCameraWizard, CreatesTheCameraWithTheEnteredSettings) {
    const DriverDescription description("Name=Fake\nModel=Zoom\nModel=Basic\n");
    RunningProgram program;
    FakeCamera& basic = fakeCamera("Basic", "fake_frame_camera");
    // Takes the default name, so that the wizard has to suggest "Camera_2".
    program.addCamera("Camera");

    QStringList models;
    const CameraKey key = withWizard(
        [&](QWizard& wizard) {
            wizard.next();
            EXPECT_EQ(onPage<QLineEdit>(wizard).text(), "Camera_2");
            wizard.next();
            // The reference stays usable after the failed attempts below, because the wizard then
            // remains on this page.
            auto& types = onPage<QComboBox>(wizard);
            for (int index = 0; index < types.count(); ++index)
                models += types.itemText(index);
            types.setCurrentText("Basic");
            // The driver fails in two ways: first by an exception, then by not opening. Only the
            // exception leads to a message, which is why a single shown text is expected at the
            // end.
            basic.throwing = "sdOpen";
            wizard.next();
            EXPECT_EQ(wizard.currentPage()->title(), "Camera Identification") << "The driver fails.";
            basic.opens = false;
            wizard.next();
            EXPECT_EQ(wizard.currentPage()->title(), "Camera Identification") << "The user cancels.";
            types.setCurrentText("Zoom");
            wizard.next();
            onPage<QLineEdit>(wizard).setText("3");
            wizard.button(QWizard::FinishButton)->click();
        },
        [] { return NewCameraWizard(false).exec(); });

    // The description lists the models in the opposite order.
    EXPECT_THAT(models, ElementsAre("Basic", "Zoom"));
    EXPECT_THAT(program.questions.shownTexts, ElementsAre(testing::Truly([](const QString& text) {
                    return text.startsWith("Driver fake_frame_camera.dll failed to load!") &&
                           text.endsWith("sdOpen throws.");
                })));
    ASSERT_NE(key, 0);
    const Camera::Settings settings = program.cameras().camera(key)->settings();
    EXPECT_EQ(settings.Name, "Camera_2");
    EXPECT_EQ(settings.DriverModule, "fake_frame_camera.dll");
    EXPECT_EQ(settings.DriverModel, "Zoom");
    EXPECT_EQ(settings.FrameSkip, 3);
    EXPECT_EQ(theApplication->settings().WizLastModel, "Zoom");
    EXPECT_TRUE(program.control().cameras()->isCameraVisible(key));
}

TEST(NewCameraWizard, AppliesTheCompressionConfiguredInTheWizard) {
    const DriverDescription description("Name=Fake\nModel=Zoom\n");
    RunningProgram program;
    // The fake codec is shared by all tests of the process, so its state is put back after the
    // wizard closes. This happens before the first ASSERT, which could leave the test early.
    const FakeCodec before = std::exchange(fakeCodec(), {});
    // The configuration that the wizard should pick up when the button is clicked. It is set to 0
    // before finishing, so a stored 7 proves that the wizard kept the value from that click.
    fakeCodec().config = 7;
    const CameraKey key = withWizard(
        [&](QWizard& wizard) {
            for (int page = 0; page < 3; ++page)
                wizard.next();
            auto& filters = onPage<QComboBox>(wizard);
            auto& configure = onPage<QPushButton>(wizard);
            EXPECT_FALSE(configure.isEnabled()) << "without a filter";
            // Searches the data of the items, which holds the module's file name, not the visible
            // text.
            filters.setCurrentIndex(filters.findData("fake_codec.dll"));
            configure.click();

            QAbstractButton* finish = wizard.button(QWizard::FinishButton);
            fakeCodec().opens = false;
            finish->click();
            EXPECT_TRUE(wizard.isVisible()) << "The filter doesn't open.";
            fakeCodec().opens = true;
            fakeCodec().config = 0;
            finish->click();
        },
        [] { return NewCameraWizard(false).exec(); });
    fakeCodec() = before;

    EXPECT_THAT(program.questions.shownTexts, ElementsAre(testing::Truly([](const QString& text) {
                    return text.contains("did not open properly");
                })));
    ASSERT_NE(key, 0);
    const Camera::Settings settings = program.cameras().camera(key)->settings();
    EXPECT_EQ(settings.CompressionFilterModule, "fake_codec.dll");
    EXPECT_EQ(settings.CompressionFilterSettings[0], 7);
}

TEST(NewCameraWizard, CanBeDisabledForFutureStarts) {
    RunningProgram program;
    // The steps leave the wizard open, so withWizard() cancels it. The choice must be kept even
    // then.
    withWizard([](QWizard& wizard) { onPage<QCheckBox>(wizard).click(); },
               [] { return NewCameraWizard(true).exec(); });
    EXPECT_FALSE(theApplication->settings().UseCameraWizard);
}

TEST(NewCameraWizard, ExplainsWhyACameraNameIsInvalid) {
    // Held for the whole test, so that no other test can put a driver description into the folder.
    // The last page checked here must find no models.
    const ProgramFolderLock withoutDescriptions;
    RunningProgram program;
    program.addCamera("Taken");
    // Pairs of a name and a part of the expected message. An empty message marks a valid name.
    // Every text contains the empty string, so for such a name only isComplete() is a real check.
    const std::pair<const char*, const char*> names[] = {
        {"Taken", "A camera with this name already exists"},
        {"Cam#1", "must only contain numbers, letters"},
        {"K\u00e4fer", "must only contain numbers, letters"},
        {"Cam ", "may not start or end with a space"},
        {"Cam_1 b-2", ""},
    };
    withWizard(
        [&](QWizard& wizard) {
            wizard.next();
            for (const auto& [name, error] : names) {
                onPage<QLineEdit>(wizard).setText(name);
                EXPECT_EQ(wizard.currentPage()->isComplete(), !*error) << name;
                EXPECT_TRUE(onPage<QLabel>(wizard).text().contains(error)) << name;
            }
            // Leaves the page only because the last name in the list is valid. Keep a valid one at
            // the end.
            wizard.next();
            EXPECT_FALSE(wizard.currentPage()->isComplete()) << "No driver describes its models.";
            EXPECT_TRUE(wizard.currentPage()->subTitle().contains("no camera driver is installed"));
        },
        [] { return NewCameraWizard(true).exec(); });
    EXPECT_EQ(program.cameras().cameraCount(false), 1);
}

TEST(NewCameraGroupWizard, StartsWithTheSelectedCameras) {
    RunningProgram program;
    const CameraKey first = program.addCamera("First");
    const CameraKey second = program.addCamera("Second");
    program.control().cameras()->selectCamera(second, true);
    const auto run = [&](std::function<void(QWizard&)> steps) {
        return withWizard(steps, [&] { return NewCameraGroupWizard(&program.control()).exec(); });
    };

    EXPECT_TRUE(run([](QWizard& wizard) {
        EXPECT_EQ(onPage<QLineEdit>(wizard).text(), "Camera Group 1");
        wizard.next();
        auto& others = onPage<QListWidget>(wizard);
        // Only the first camera is left to choose, since the selected one is already in the group.
        // If this assertion fails, it leaves just this lambda, and withWizard() cancels the
        // wizard.
        ASSERT_EQ(others.count(), 1);
        // Stands in for a double-click, which moves the camera into the group.
        emit others.itemDoubleClicked(others.item(0));
        wizard.button(QWizard::FinishButton)->click();
    }));
    ASSERT_EQ(program.cameras().cameraGroups().size(), 1);
    // The first camera comes first although it was added to the group last.
    EXPECT_THAT(program.cameras().cameraGroups().begin()->second->cameraKeys(), ElementsAre(first, second));

    // Without a selection the group starts empty. The wizard then refuses to finish and stays open
    // until withWizard() cancels it, so run() returns false.
    program.control().cameras()->deselectAllCameras();
    EXPECT_FALSE(run([](QWizard& wizard) {
        wizard.next();
        wizard.button(QWizard::FinishButton)->click();
    }));
    EXPECT_THAT(program.questions.shownTexts,
                ElementsAre("Empty camera groups are not allowed. Please enter at least one camera."));
}
