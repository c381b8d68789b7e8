#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "tests/print_qt.h"
#include "tests/supplementary/devicedrivers/genicam/driver_test.h"
#include "tests/wait_for.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QTabWidget>
#include <QTimer>
#include <QtTest/QTest>

using namespace testing;

namespace {

QStringList itemsOf(const QComboBox& box) {
    QStringList texts;
    for (int i = 0; i < box.count(); ++i)
        texts += box.itemText(i);
    return texts;
}

void processEvents() {
    constexpr int rounds = 20;
    for (int i = 0; i < rounds; ++i)
        QCoreApplication::processEvents();
}

/// Returns the texts of all message boxes that open during `action`, and closes them.
template <typename Action>
QStringList boxesDuring(Action action) {
    QStringList texts;
    QTimer closing;
    QObject::connect(&closing, &QTimer::timeout, [&] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            texts += box->text();
            box->accept();
        }
    });
    closing.start(0);
    action();
    processEvents();
    return texts;
}

class GenicamOptionsTest : public DriverTest {
protected:
    ~GenicamOptionsTest() override { delete page; }

    /// Creates the page in the same way as the host.
    void openPage() {
        delete page;
        page = static_cast<QWidget*>(sdEmbedDialog(driver, 0));
        page->show();
        processEvents();
    }
    template <typename Widget>
    Widget& control(const char* text) const {
        for (auto* widget : page->findChildren<Widget*>())
            if (widget->text() == text)
                return *widget;
        throw std::runtime_error(text);
    }
    /// Returns the text field in the row with this label.
    QLineEdit& field(const char* text) const {
        auto& label = control<QLabel>(text);
        return *qobject_cast<QLineEdit*>(label.buddy());
    }
    QComboBox& cameras() const { return *page->findChild<QComboBox*>("cameras"); }
    QStringList tabs() const {
        auto& tabs = *page->findChild<QTabWidget*>();
        QStringList names;
        for (int i = 0; i < tabs.count(); ++i)
            names += tabs.tabText(i);
        return names;
    }
    void choose(int index) const {
        cameras().setCurrentIndex(index);
        emit cameras().activated(index);
        processEvents();
    }

    QPointer<QWidget> page;
};

TEST_F(GenicamOptionsTest, PreselectsAFreeCameraAndRejectsCamerasInUse) {
    stubNetwork.devices["2"] = std::make_shared<StubDevice>(128, 96);
    GenicamCameraManager::registerCameraInUse("1", nullptr);
    for (const bool isAccepted : {false, true}) {
        QStringList listed, boxes;
        QTimer::singleShot(0, qApp, [&] {
            auto& dialog = *qobject_cast<QDialog*>(QApplication::activeModalWidget());
            auto& list = *dialog.findChild<QComboBox*>("cameras");
            auto& ok = *dialog.findChild<QPushButton*>("ok");
            const auto choose = [&](int index) {
                list.setCurrentIndex(index);
                emit list.activated(index);
                processEvents();
            };
            listed = itemsOf(list) << list.currentText();
            for (const int unavailable : {0, 1}) {
                choose(unavailable);
                boxes += boxesDuring([&] { ok.click(); });
            }
            choose(2);
            if (isAccepted)
                ok.click();
            else
                QTest::keyClick(&dialog, Qt::Key_Escape);
        });
        openNew();
        EXPECT_EQ(listed.join('|').toStdString(), "None|1 (in use)|2|2");
        EXPECT_EQ(boxes.join('|').toStdString(), "Please select a camera|Camera is already in use!");
        EXPECT_EQ(driver != nullptr, isAccepted);
        EXPECT_EQ(GenicamCameraManager::isCameraInUse("2"), isAccepted);
    }
    EXPECT_STREQ(config().cameraIdentifier, "2");
    EXPECT_EQ(info.frameSize, 128u * 96);
    GenicamCameraManager::unregisterCameraInUse("1");
}

TEST_F(GenicamOptionsTest, SwitchesCamerasAndShowsTheirState) {
    stubNetwork.devices["2"] = std::make_shared<StubDevice>(128, 96);
    stubNetwork.devices["3"] = std::make_shared<StubDevice>();
    GenicamCameraManager::registerCameraInUse("3", nullptr);
    open(configFor("1"));
    openPage();
    EXPECT_EQ(itemsOf(cameras()).join('|').toStdString(), "None|1 (selected)|2|3 (in use)");
    EXPECT_EQ(tabs().join('|').toStdString(), "Connect|Basic|Advanced");

    EXPECT_EQ(boxesDuring([&] { choose(3); }), QStringList{"Camera is already in use!"});
    EXPECT_EQ(cameras().currentText(), "1 (selected)");
    choose(2);
    EXPECT_STREQ(config().cameraIdentifier, "2");
    EXPECT_EQ(info.frameSize, 128u * 96);
    EXPECT_EQ(cameras().currentText(), "2 (selected)");

    stubNetwork.devices["2"]->plugOut();
    emit StubManager::latest->sigCameraDisconnected();
    EXPECT_EQ(cameras().currentText(), "2 (disconnected)");
    choose(0);
    EXPECT_STREQ(config().cameraIdentifier, "");
    EXPECT_EQ(tabs(), QStringList{"Connect"});
    GenicamCameraManager::unregisterCameraInUse("3");
}

TEST_F(GenicamOptionsTest, SurvivesClosingThePageWhileAMessageIsOpen) {
    stubNetwork.devices["2"] = std::make_shared<StubDevice>();
    GenicamCameraManager::registerCameraInUse("2", nullptr);
    open(configFor("1"));
    QWidget window;
    window.show();
    delete page;
    page = static_cast<QWidget*>(sdEmbedDialog(driver, 0));
    page->setParent(&window);
    page->show();
    processEvents();
    bool isClosed = false;
    QTimer::singleShot(0, qApp, [&] {
        // `activated` is processed first.
        QTimer::singleShot(0, qApp, [&] {
            auto* const box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            delete page;
            box->accept();
            isClosed = true;
        });
    });
    choose(2);
    EXPECT_TRUE(isClosed);
    GenicamCameraManager::unregisterCameraInUse("2");
}

TEST_F(GenicamOptionsTest, AppliesUsb3SettingsWhenAFieldLosesFocus) {
    stubNetwork.maxTransferSize = 131072;
    GenicamConfigBlock stored = configFor("1");
    stored.usb3.maxQueuedTransfersEnabled = 1;
    open(stored);
    openPage();
    control<QLabel>("[0, 131072] Bytes");
    EXPECT_FALSE(field("Transfer size").isEnabled());

    const auto enter = [&](const char* name, const char* text) {
        QLineEdit& line = field(name);
        line.selectAll();
        QTest::keyClicks(&line, text);
        QFocusEvent leaving(QEvent::FocusOut, Qt::TabFocusReason);
        QApplication::sendEvent(&line, &leaving);
        processEvents();
        return line.text();
    };
    const int& changes = StubManager::latest->settingsChanges;
    EXPECT_EQ(enter("Transfer limit", "64"), "64");
    EXPECT_EQ(config().usb3.maxQueuedTransfers, 64);
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(enter("Transfer limit", "64"), "64");
    EXPECT_EQ(enter("Transfer limit", "0"), "64");
    EXPECT_EQ(changes, 1);
    control<QCheckBox>("Set a transfer limit").click();
    processEvents();
    EXPECT_EQ(config().usb3.maxQueuedTransfers, 32);
    EXPECT_EQ(field("Transfer limit").text(), "32");
    EXPECT_FALSE(field("Transfer limit").isEnabled());

    ASSERT_TRUE(arm());
    EXPECT_FALSE(field("Packet transfer timeout").isEnabled());
    EXPECT_FALSE(cameras().isEnabled());
    sdEndRecord(driver);
    EXPECT_TRUE(field("Packet transfer timeout").isEnabled());
}

TEST_F(GenicamOptionsTest, StoresAUsb3SettingIfEnterClosesThePage) {
    stubNetwork.maxTransferSize = 131072;
    open(configFor("1"));
    openPage();
    QLineEdit& line = field("Packet transfer timeout");
    line.selectAll();
    QTest::keyClicks(&line, "70");
    QTest::keyClick(&line, Qt::Key_Return);
    delete page;
    EXPECT_EQ(config().usb3.transferTimeout, 70);
}

TEST_F(GenicamOptionsTest, AllowsTheHostToReplaceThePageOnEachChange) {
    stubNetwork.devices["2"] = std::make_shared<StubDevice>();
    open(configFor("1"));
    openPage();
    int renewals = 0;
    onChange = [&](bool renewWidget) {
        if (renewWidget) {
            ++renewals;
            openPage();
        }
    };
    constexpr int times = 100;
    for (int i = 0; i < times; ++i)
        choose(2 - i % 2);
    EXPECT_EQ(renewals, times);
    // The new page opens the same tab as the last one.
    page->findChild<QTabWidget*>()->setCurrentIndex(2);
    openPage();
    EXPECT_EQ(page->findChild<QTabWidget*>()->currentIndex(), 2);
    // Closing the camera also deletes its page.
    close();
    EXPECT_FALSE(page);
}

} // namespace
