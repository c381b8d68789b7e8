#include "common/system/profile_file.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"
#include "tests/supplementary/devicedrivers/dshowcam/webcam_test.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>

#include <future>

using namespace testing;
using namespace std::chrono_literals;

namespace {

class WebcamSettings : public WebcamTest {
protected:
    static void accept(const QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, ok)->click();
    }
    static QComboBox* list(const QDialog& dialog, int identifier) {
        return PlannedDialogs::control<QComboBox>(dialog, identifier);
    }
    static QStringList entries(const QComboBox& list) {
        QStringList texts;
        for (int i = 0; i < list.count(); ++i)
            texts += list.itemText(i);
        return texts;
    }
    static void choose(QComboBox& list, const QString& text) {
        list.setCurrentText(text);
        emit list.activated(list.currentIndex());
    }
};

TEST_F(WebcamSettings, OfANewCameraAreThoseOfTheLatestOne) {
    const Common::ProfileFile file("dshowcam_x64.ini");
    file.writeText("Stored Configuration", "Settings", "F401");
    dialogs.plan([](QDialog& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "DirectShow Configuration");
        EXPECT_EQ(entries(*list(dialog, 1000)), QStringList("Simulated webcam"));
        PlannedDialogs::control<QLineEdit>(dialog, 1006)->setText("500");
        list(dialog, 1007)->setCurrentText("16-bit RGB (565)");
        accept(dialog);
        list(dialog, 1007)->setCurrentText("16-bit YUV");
        accept(dialog);
    });
    dialogs.planMessage("The selected pixel format is not supported by the software or the camera");
    const DeviceHandle device = openNew();
    EXPECT_EQ(device->dataType()->toString(), "CbYCr 4:2:2 [BT.601] 8-bit 640x480");
    const std::string stored = file.readText("Stored Configuration", "Settings", "");
    EXPECT_THAT(stored, AllOf(StartsWith("F40100000000000004000000"), EndsWith("A0"), SizeIs(426)));

    // The only device is in use.
    dialogs.planMessage("There are no cameras available to create a new device");
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));
    // A free one is proposed, whichever the latest camera had.
    plug(1, std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-2"));
    dialogs.plan([](QDialog& dialog) {
        EXPECT_EQ(entries(*list(dialog, 1000)),
                  QStringList({"Simulated webcam (in use)", "Simulated webcam"}));
        EXPECT_EQ(list(dialog, 1000)->currentIndex(), 1);
        EXPECT_EQ(list(dialog, 1007)->currentText(), "16-bit YUV");
        dialog.reject();
    });
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));
}

TEST_F(WebcamSettings, ChangeTheSizeWhileThePictureRuns) {
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    ASSERT_TRUE(device->recordFrame(true));
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1003)->click();
        EXPECT_EQ(PlannedDialogs::control<QLabel>(dialog, 1001)->text(), "Camera Frame Size: 1920 x 1080");
        // What was chosen there stays.
        dialog.reject();
    });
    dialogs.plan([](QDialog& dialog) {
        auto* const size = dialog.findChild<QComboBox*>("size");
        auto* const rate = dialog.findChild<QComboBox*>("rate");
        EXPECT_EQ(entries(*size), QStringList({"640 x 480", "1920 x 1080"}));
        EXPECT_EQ(entries(*rate), QStringList("30"));
        size->setCurrentText("1920 x 1080");
        EXPECT_EQ(entries(*rate), QStringList({"30", "5"}));
        EXPECT_EQ(rate->currentText(), "30");
        EXPECT_THAT(dialog.findChild<QLabel*>("pixels")->text().toStdString(), HasSubstr("Motion-JPEG"));
        rate->setCurrentText("5");
        EXPECT_THAT(dialog.findChild<QLabel*>("pixels")->text().toStdString(), HasSubstr("uncompressed"));
        dialog.accept();
    });
    device->showDialog();
    EXPECT_EQ(device->dataType()->toString(), "BGR24 1920x1080");
    const DirectShowConfig config = configOf(*device);
    EXPECT_THAT(std::vector({config.width, config.height, config.interval, config.bitRate}),
                ElementsAre(1920, 1080, 2'000'000, -1));
    ASSERT_TRUE(device->prepareRecord(true));
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(WebcamSettings, OfThePictureActAtOnce) {
    webcam->inputs = {"Composite", "S-Video"};
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1002)->click();
        dialog.reject();
    });
    dialogs.plan([this, &device](QDialog& dialog) {
        auto* const exposure = dialog.findChild<QWidget*>("Exposure Time, Absolute");
        EXPECT_FALSE(exposure->isEnabled());
        choose(*dialog.findChild<QComboBox*>("Auto Exposure"), "Manual Mode");
        EXPECT_TRUE(exposure->isEnabled());
        exposure->findChild<QSlider*>()->setValue(77);
        EXPECT_EQ(webcam->controlValue(V4L2_CID_EXPOSURE_ABSOLUTE), 77);
        dialog.findChild<QCheckBox*>("Focus, Automatic Continuous")->click();
        EXPECT_EQ(webcam->controlValue(V4L2_CID_FOCUS_AUTO), 0);

        choose(*dialog.findChild<QComboBox*>("Input:"), "S-Video");
        EXPECT_EQ(webcam->input(), 1);
        EXPECT_TRUE(device->recordFrame(true)) << "The picture has stopped.";
        dialog.reject();
    });
    EXPECT_FALSE(device->showDialog());
}

TEST_F(WebcamSettings, OfTheFormatStayWhileTheCameraIsRecorded) {
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(false));
    ASSERT_TRUE(device->recordFrame(false));
    dialogs.plan([](QDialog& dialog) {
        for (const int control : {1000, 1003, 1007, 1014})
            EXPECT_FALSE(PlannedDialogs::control<QWidget>(dialog, control)->isEnabled()) << control;
        EXPECT_TRUE(PlannedDialogs::control<QWidget>(dialog, 1002)->isEnabled());
        dialog.reject();
    });
    device->showDialog();
}

// A device that can't be used

TEST_F(WebcamSettings, SayWhyADeviceCannotBeUsed) {
    const struct {
        const char* problem;
        std::function<void()> cause;
    } atOpening[] = {
        {"No video capture devices could be found.", [] { unplug(0); }},
        {"must belong to the group \"video\"", [this] { webcam->isForbidden = true; }},
        {"Please choose another video format.",
         [this] {
             webcam->modes = {{V4L2_PIX_FMT_H264, 640, 480, 30}};
         }},
    };
    for (const auto& [problem, cause] : atOpening) {
        SCOPED_TRACE(problem);
        cause();
        dialogs.planMessage(problem, QMessageBox::Abort);
        EXPECT_THAT(raisedText([] { open({}); }), HasSubstr("failed to initialize"));
        dialogs.planMessage(problem, QMessageBox::Ignore);
        const DeviceHandle device = open({.pixelType = 4, .width = 800, .height = 600});
        EXPECT_EQ(device->dataType()->toString(), "CbYCr 4:2:2 [BT.601] 8-bit 800x600");
        EXPECT_FALSE(device->prepareRecord(true));
        EXPECT_THAT(device->errorString().toStdString(), HasSubstr(problem));
        webcam->isForbidden = false;
        plug(0, webcam);
    }
}

TEST_F(WebcamSettings, WaitForADeviceInUse) {
    const DeviceHandle device = open({});
    webcam->isBusy = true;
    EXPECT_FALSE(device->prepareRecord(true));
    EXPECT_THAT(device->errorString().toStdString(), HasSubstr("Another program is using the device."));
    webcam->isBusy = false;
    EXPECT_TRUE(device->prepareRecord(true));

    dialogs.planMessage("locked\nby another device", QMessageBox::Ignore);
    const DeviceHandle second = open({});
    EXPECT_FALSE(second->prepareRecord(true));
    // That one doesn't take it away.
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(WebcamSettings, NameADeviceWhereverOthersArePluggedIn) {
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    ASSERT_TRUE(device->recordFrame(true));
    messages.clear();
    unplug(0);
    EXPECT_FALSE(device->recordFrame(true));
    auto waiting = std::async(std::launch::async, [&] { return device->recordFrame(true); });
    EXPECT_EQ(waiting.wait_for(100ms), std::future_status::timeout) << "It is asked over and over.";
    device->notify(DeviceDriver::Stop);
    EXPECT_FALSE(waiting.get());
    EXPECT_THAT(messages, ElementsAre(HasSubstr("The device has been unplugged.")));

    // One that comes before it in the list, and has its old file.
    const auto other = std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-0");
    other->modes = {{V4L2_PIX_FMT_GREY, 64, 48, 30}};
    plug(0, other);
    EXPECT_FALSE(device->prepareRecord(true));
    plug(4, webcam);
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    EXPECT_TRUE(device->recordFrame(true));
    EXPECT_EQ(configOf(*device).deviceIndex, 1);
}

} // namespace
