/*
 * Operates the driver's camera selection and settings page like a user and checks the stored
 * configuration, the messages and the list of cameras in use. Opening a new driver blocks in a
 * dialog, so each test first schedules a handler that answers it. The list of cameras in use is
 * shared by the whole process, which is why tests remove their entries again.
 */
#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/baslercam/pylon_test.h"
#include "tests/supplementary/devicedrivers/genicam/form_field.h"
#include "tests/wait_for.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QTabWidget>
#include <QTimer>
#include <QtTest/QTest>

using namespace testing;

namespace {

class PylonSettingsTest : public PylonTest {
protected:
    /// Calls `handle` with the next message box or dialog. It can take a while to open, because the driver
    /// searches for cameras first.
    static void handleNextDialog(std::function<void(QDialog&)> handle) {
        // Tries again every 10 ms until a dialog is open. The handler is copied into each timer,
        // but variables it refers to must exist until it has run.
        QTimer::singleShot(10, qApp, [=] {
            if (auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
                handle(*dialog);
            else
                handleNextDialog(handle);
        });
    }
    static QStringList itemsOf(const QComboBox& box) {
        QStringList texts;
        for (int i = 0; i < box.count(); ++i)
            texts += box.itemText(i);
        return texts;
    }
};

TEST_F(PylonSettingsTest, StoresTheSelectedCameraWithDefaultSettings) {
    // Camera 8 now counts as used elsewhere. It is still listed, with a note.
    GenicamCameraManager::registerCameraInUse("8", nullptr);
    const CameraPeer other({.key = 8, .address = QHostAddress("10.78.0.4")});
    QStringList listed;
    handleNextDialog([&](QDialog& dialog) {
        listed = itemsOf(*dialog.findChild<QComboBox*>("cameras"));
        // No entry is chosen here, so the result shows that the dialog preselects the free camera
        // 7.
        dialog.findChild<QPushButton*>("ok")->click();
    });
    openNew();
    ASSERT_TRUE(driver);
    EXPECT_EQ(listed, QStringList({"None", "Ostrel Peer (7)", "Ostrel Peer (8) (in use)"}));
    const PylonDriverConfig stored = config();
    EXPECT_STREQ(stored.cameraName, "Ostrel Peer (7)");
    EXPECT_STREQ(stored.serialNumber, "7");
    EXPECT_EQ(stored.timeout, 5000);
    EXPECT_EQ(stored.discardsPartialFrames, 1);
    EXPECT_EQ(stored.logging, 0);
    EXPECT_EQ(info.frameSize, 64u * 48);
    GenicamCameraManager::unregisterCameraInUse("8");
}

TEST_F(PylonSettingsTest, ReportsThatNoCameraWasDetected) {
    // Without the peer, the search finds no camera.
    peer.reset();
    QString text;
    handleNextDialog([&](QDialog& dialog) {
        text = dynamic_cast<QMessageBox&>(dialog).text();
        dialog.reject();
    });
    openNew();
    EXPECT_FALSE(driver);
    EXPECT_EQ(text, "No Basler Pylon supported cameras were detected!");
    constexpr char message[] = "Camera not detected No Basler Pylon supported cameras were detected";
    EXPECT_THAT(messages, Contains(message).Times(1));
    // A stored configuration opens without a dialog, even though the camera is missing. No handler
    // is waiting, so a message box would block the test.
    open(configFor("7"));
    EXPECT_TRUE(driver);
    EXPECT_THAT(messages, Contains(message).Times(2));
}

TEST_F(PylonSettingsTest, ReportsWhyACameraCannotBeOpenedAndTriesAgain) {
    GenicamCameraManager::registerCameraInUse("7", nullptr);
    open(configFor("7"));
    EXPECT_FALSE(arm());
    EXPECT_EQ(error(), "Specified camera already in use");
    GenicamCameraManager::unregisterCameraInUse("7");
    close();

    // Another program now seems to control the camera, so connecting fails although this process
    // doesn't use it.
    peer->setForeignControl(1);
    open(configFor("7"));
    EXPECT_FALSE(arm());
    EXPECT_THAT(error(), StartsWith("Error: The camera cannot be connected."));
    // A failed attempt must remove its entry, or the camera would block itself at the next one.
    EXPECT_FALSE(GenicamCameraManager::isCameraInUse("7"));
    peer->setForeignControl(0);
    // The driver searches for the camera until it can connect.
    EXPECT_TRUE(waitFor([&] { return info.width == 64; }));
    EXPECT_TRUE(arm()) << error();
}

TEST_F(PylonSettingsTest, StoresChangesOnTheSettingsPageImmediately) {
    open(configFor("7"));
    // The caller owns the page. It is destroyed at the end of the test, before the fixture closes
    // the driver.
    const std::unique_ptr<QWidget> page(static_cast<QWidget*>(sdEmbedDialog(driver, 0)));
    page->show();
    int changes = 0;
    onChange = [&](bool) { ++changes; };
    auto* timeout = formField<QLineEdit>(*page, "Acquisition Timeout");
    timeout->selectAll();
    // The return key completes the input, so the whole number counts as one change and not as one
    // per key.
    QTest::keyClicks(timeout, "700\r");
    page->findChild<QCheckBox*>()->click();
    auto* logging = formField<QComboBox>(*page, "Log Dropped Frames");
    logging->setCurrentText("Detailed Logging");
    // One change each for the timeout, the check box and the list.
    EXPECT_EQ(changes, 3);
    const PylonDriverConfig stored = config();
    EXPECT_EQ(stored.timeout, 700);
    EXPECT_EQ(stored.discardsPartialFrames, 0);
    EXPECT_EQ(stored.logging, 2);
    EXPECT_EQ(page->findChild<QTabWidget*>()->count(), 3);
    EXPECT_FALSE(formField<QComboBox>(*page, "User Set Startup Selector"));

    ASSERT_TRUE(arm()) << error();
    // The list is locked during a recording and must be usable again after its end.
    EXPECT_FALSE(logging->isEnabled());
    sdEndRecord(driver);
    EXPECT_TRUE(logging->isEnabled());
}

} // namespace
