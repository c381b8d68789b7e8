/*
 * Operates the wizard like a user and checks its pages, its messages and the files that it
 * installs. A test calls start() to get to the device list, selects rows and calls next(), which
 * may run the setup program through `asRoot`. Message boxes block next(), so the expected ones
 * must be planned before it is called. The computer outlives the wizards of a test, so a later
 * start() shows what an earlier one has installed.
 */
#include "installers/u3vsetup/u3v_wizard.h"

#include "tests/installers/u3vsetup/usb_computer.h"
#include "tests/planned_dialogs.h"

#include <gmock/gmock.h>

#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Runs the wizard with a test computer. The real program makes the changes, as root in namespaces of its
/// own, where the test computer's folders replace /etc and /sys.
class U3VWizardTest : public testing::Test {
protected:
    // Provides a camera that is ready, a camera on a USB 2 port and a device that isn't a camera.
    U3VWizardTest() {
        computer.plugIn({});
        computer.plugIn({"Slow <b>Camera</b>", {0x1209, 2}, 0x0210});
        computer.plugIn({"Mouse", {0x1209, 3}, 0x0200, false});
        // This file doesn't belong to the installer and must survive uninstalling. It also makes
        // sure that there is a folder /etc to mount.
        computer.write("/etc/machine", {});
        // Succeeds without doing anything, and is found before the real udevadm because its folder
        // comes first in PATH.
        computer.write("/bin/udevadm", "#!/bin/sh\n", true);
        const QString root = computer.root();
        // The script replaces itself with the command it gets as arguments, so the caller receives
        // that command's exit code.
        computer.write("/as_root", QString("mount --bind %1/etc /etc && mount --bind %1/sys /sys &&"
                                           "PATH=%1/bin:$PATH exec \"$@\"\n")
                                       .arg(root)
                                       .toUtf8());
        asRoot = QStringList{"unshare", "-rm", "sh", root + "/as_root", U3VSETUP};
    }

    /// Opens the wizard's second page, with the radio button `option` selected on the first.
    void start(const char* option) {
        // Reads `asRoot` at this moment, so a test that needs another command must set it before
        // calling start().
        manager.emplace(computer, asRoot);
        wizard.emplace(*manager);
        wizard->show();
        wizard->findChild<QRadioButton*>(option)->click();
        wizard->next();
    }
    QStringList list() const {
        QStringList texts;
        for (int row = 0; row < devices()->count(); ++row)
            texts.append(devices()->item(row)->text());
        return texts;
    }
    // Finds the list by its object name, which therefore can't be changed in the wizard alone. The
    // same is true of the radio buttons and the label.
    QListWidget* devices() const { return wizard->findChild<QListWidget*>("m_deviceList"); }
    /// Selects all items that can be selected.
    void selectAll() { devices()->selectAll(); }
    QString end() const { return wizard->findChild<QLabel*>("m_text")->text(); }

    UsbComputer computer;
    QStringList asRoot;
    // Must be declared before the wizard that is built from it, so that it is destroyed after it.
    std::optional<DeviceManager> manager;
    std::optional<U3VWizard> wizard;
    PlannedDialogs dialogs;
};

TEST_F(U3VWizardTest, InstallsAndUninstallsTheSelectedCameras) {
    if (!canBeRoot())
        GTEST_SKIP() << "Not tested: this machine allows no users and folders of one's own.";
    start("m_install");
    EXPECT_THAT(list(), testing::IsSupersetOf({QString("Test Camera [Ready To Be Installed]"),
                                               QString("Slow <b>Camera</b> [Connected to a USB2 Port]"),
                                               QString("Mouse [Detected as a USB 1 or USB 2 device]")}));
    selectAll();
    wizard->next();
    EXPECT_EQ(wizard->currentPage()->title(), "USB3 Vision Device Driver Installation Complete");
    // The tags in the name must appear as they are, not as formatting.
    EXPECT_TRUE(end().contains("Test Camera\nSlow <b>Camera</b>\n")) << end().toStdString();
    // One rule for each camera, but none for the mouse.
    EXPECT_EQ(computer.files("/etc/udev").size(), 2u);

    start("m_install");
    EXPECT_TRUE(list().contains("Test Camera [Installed]"));
    selectAll();
    // After the answer No, the wizard must stay on the selection page.
    dialogs.planMessage("All of the selected devices are already installed.", QMessageBox::No);
    wizard->next();
    EXPECT_EQ(wizard->currentPage()->title(), "USB3 Vision Camera Selection");

    start("m_uninstall");
    // There is nothing to uninstall until a device is selected.
    EXPECT_FALSE(wizard->button(QWizard::CommitButton)->isEnabled());
    selectAll();
    dialogs.planMessage("You are about to a remove the driver", QMessageBox::Yes);
    wizard->next();
    EXPECT_TRUE(end().contains("[ No devices currently installed ]"));
    // Only /etc/machine is left.
    EXPECT_EQ(computer.files("/etc").size(), 1u);
}

TEST_F(U3VWizardTest, ShowsTheSudoCommandIfRootAccessFails) {
    // Covers a command that starts but ends with 126, as pkexec does when its dialog is dismissed,
    // and one that can't be started at all.
    for (const QStringList& forbiddenCommand :
         {QStringList{"sh", "-c", "exit 126", "u3vsetup"}, QStringList{"/no/pkexec", "u3vsetup"}}) {
        asRoot = forbiddenCommand;
        start("m_install");
        // This row is the Test Camera, so the suggested command names 1209:0001.
        devices()->item(1)->setSelected(true);
        dialogs.planMessage("sudo 'u3vsetup' /install 1209:0001");
        wizard->next();
        EXPECT_EQ(wizard->currentPage()->title(), "USB3 Vision Camera Selection");
        // The selection is kept, so the user can try again at once.
        EXPECT_EQ(devices()->selectedItems().size(), 1);
    }
}

TEST_F(U3VWizardTest, CanBeCanceledWhileAskingForThePassword) {
    // Stands for a password prompt that nobody answers. Due to `exec`, stopping the process ends
    // the sleep itself and not just a shell around it.
    asRoot = QStringList{"sh", "-c", "exec sleep 30", "u3vsetup"};
    start("m_install");
    selectAll();
    // Must be scheduled before next(), which returns only when the dialog is closed. The dialog's
    // event loop then runs this click.
    QTimer::singleShot(100, [] { QApplication::activeModalWidget()->findChild<QPushButton*>()->click(); });
    wizard->next();
    EXPECT_EQ(wizard->currentPage()->title(), "USB3 Vision Camera Selection");
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST_F(U3VWizardTest, ReportsWhyAnInstallationFailed) {
    if (!canBeRoot())
        GTEST_SKIP() << "Not tested: this machine allows no users and folders of one's own.";
    // The output of the failing program must reach the user in the message.
    computer.write("/bin/udevadm", "#!/bin/sh\necho no udev here; exit 1\n", true);
    start("m_install");
    selectAll();
    dialogs.planMessage("no udev here");
    wizard->next();
    EXPECT_EQ(wizard->currentPage()->title(), "USB3 Vision Camera Selection");
    // The failure must not leave a rule behind for any of the selected cameras.
    EXPECT_THAT(computer.files("/etc/udev"), IsEmpty());
}

} // namespace
