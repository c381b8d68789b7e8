/*
 * Tests the driver's settings dialogs, and what happens when a device is missing, busy, forbidden
 * or unsuitable, with simulated webcams in place of hardware. Dialogs block their caller, so a
 * test plans its answers first and then calls the function that opens them. If one dialog opens
 * another, the outer handler is planned first, and its click returns after the inner handler has
 * run. Results are read from the device's data type, its configuration, the profile file or the
 * simulated webcam itself.
 */
#include "common/system/profile_file.h"
#include "common/system/system.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"
#include "tests/supplementary/devicedrivers/dshowcam/webcam_test.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>

#include <cerrno>
#include <filesystem>
#include <future>

using namespace testing;
using namespace std::chrono_literals;

namespace {

class WebcamSettingsTest : public WebcamTest {
protected:
    // Clicks the button instead of calling QDialog::accept(), so that the dialog can check the
    // input and refuse to close.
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
    // Qt emits activated() for a user's choice but not for setCurrentText(), so the signal is sent
    // by hand. A text missing from a list that isn't editable leaves the selection as it was, and
    // the signal then carries the old index.
    static void choose(QComboBox& list, const QString& text) {
        list.setCurrentText(text);
        emit list.activated(list.currentIndex());
    }
};

TEST_F(WebcamSettingsTest, StartsNewCamerasWithTheLatestSettings) {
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
    // Answers the first accept() in the handler above, which fails because of the 565 format. The
    // dialog stays open, so the handler can choose 16-bit YUV and accept again.
    dialogs.planMessage("The selected pixel format is not supported by the software or the camera");
    // This handle must live until the end of the test, because it keeps the first webcam in use
    // for both later attempts.
    const DeviceHandle device = openNew();
    EXPECT_EQ(device->dataType()->toString(), "CbYCr 4:2:2 [BT.601] 8-bit 640x480");
    const std::string stored = file.readText("Stored Configuration", "Settings", "");
    // The structure is stored as hexadecimal digits with the low byte first: F4010000 is 0x1F4,
    // the timeout of 500, and 04000000 is pixel type 4, 16-bit YUV.
    EXPECT_THAT(stored, AllOf(StartsWith("F40100000000000004000000"), EndsWith("A0"), SizeIs(426)));

    // The only device is in use.
    dialogs.planMessage("There are no cameras available to create a new device");
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));
    // A free device is suggested, regardless of the latest camera's device.
    plug(1, std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-2"));
    dialogs.plan([](QDialog& dialog) {
        // Two devices share a name here, so their device files are added to tell them apart. With
        // a single webcam, the list above shows the bare name.
        EXPECT_EQ(entries(*list(dialog, 1000)),
                  QStringList({"Simulated webcam, /dev/video0 (in use)", "Simulated webcam, /dev/video1"}));
        EXPECT_EQ(list(dialog, 1000)->currentIndex(), 1);
        EXPECT_EQ(list(dialog, 1007)->currentText(), "16-bit YUV");
        dialog.reject();
    });
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));
}

TEST_F(WebcamSettingsTest, ListsBuiltInCamerasButNotBareSensors) {
    const auto sensor = std::make_shared<SimulatedWebcam>("PCI:0000:00:05.0");
    sensor->usesMediaController = true;
    // The missing frame rate makes the difference: the built-in camera below uses the media
    // controller too, but is listed.
    sensor->hasFrameRate = false;
    plug(1, sensor);
    const auto builtIn = std::make_shared<SimulatedWebcam>("platform:amd_isp_capture");
    builtIn->name = "Built-in camera";
    builtIn->usesMediaController = true;
    plug(2, builtIn);
    dialogs.plan([](QDialog& dialog) {
        // The order doesn't follow the device numbers, as number 2 comes before number 0.
        EXPECT_EQ(entries(*list(dialog, 1000)), QStringList({"Built-in camera", "Simulated webcam"}));
        dialog.reject();
    });
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));
}

TEST_F(WebcamSettingsTest, ChangesTheFrameSizeDuringAcquisition) {
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    ASSERT_TRUE(device->recordFrame(true));
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1003)->click();
        // The inner dialog has closed by now, and its choice is already visible here.
        EXPECT_EQ(PlannedDialogs::control<QLabel>(dialog, 1001)->text(), "Camera Frame Size: 1920 x 1080");
        // Canceling this dialog doesn't undo what was selected in the other one.
        dialog.reject();
    });
    dialogs.plan([](QDialog& dialog) {
        auto* const size = dialog.findChild<QComboBox*>("size");
        auto* const rate = dialog.findChild<QComboBox*>("rate");
        EXPECT_EQ(entries(*size), QStringList({"640 x 480", "1920 x 1080"}));
        EXPECT_EQ(entries(*rate), QStringList("30"));
        size->setCurrentText("1920 x 1080");
        // The rates depend on the size, so choosing another size fills this list again and keeps
        // the 30 that was selected.
        EXPECT_EQ(entries(*rate), QStringList({"30", "5"}));
        EXPECT_EQ(rate->currentText(), "30");
        EXPECT_THAT(dialog.findChild<QLabel*>("pixels")->text().toStdString(), HasSubstr("Motion-JPEG"));
        rate->setCurrentText("5");
        // The rate decides the pixel format at this size: 30 frames per second need Motion-JPEG,
        // while 5 are possible without compression.
        EXPECT_THAT(dialog.findChild<QLabel*>("pixels")->text().toStdString(), HasSubstr("uncompressed"));
        dialog.accept();
    });
    device->showDialog();
    EXPECT_EQ(device->dataType()->toString(), "BGR24 1920x1080");
    const DirectShowConfig config = configOf(*device);
    // The interval counts units of 100 ns, so 5 frames per second give 10,000,000 / 5 = 2,000,000.
    EXPECT_THAT(std::vector({config.width, config.height, config.interval, config.bitRate}),
                ElementsAre(1920, 1080, 2'000'000, -1));
    ASSERT_TRUE(device->prepareRecord(true));
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(WebcamSettingsTest, AppliesImageControlsImmediately) {
    webcam->inputs = {"Composite", "S-Video"};
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1002)->click();
        dialog.reject();
    });
    dialogs.plan([this, &device](QDialog& dialog) {
        auto* const exposure = dialog.findChild<QWidget*>("Exposure Time, Absolute");
        // The exposure time can't be set while the webcam controls it, so the mode has to be
        // changed first.
        EXPECT_FALSE(exposure->isEnabled());
        choose(*dialog.findChild<QComboBox*>("Auto Exposure"), "Manual Mode");
        EXPECT_TRUE(exposure->isEnabled());
        exposure->findChild<QSlider*>()->setValue(77);
        // The value arrives while the dialog is still open. Both dialogs are rejected in the end,
        // so nothing here depends on accepting them.
        EXPECT_EQ(webcam->controlValue(V4L2_CID_EXPOSURE_ABSOLUTE), 77);
        dialog.findChild<QCheckBox*>("Focus, Automatic Continuous")->click();
        EXPECT_EQ(webcam->controlValue(V4L2_CID_FOCUS_AUTO), 0);

        choose(*dialog.findChild<QComboBox*>("Input:"), "S-Video");
        EXPECT_EQ(webcam->input(), 1);
        // Changing the input must not end the running acquisition, hence a frame is fetched
        // without another prepareRecord().
        EXPECT_TRUE(device->recordFrame(true)) << "The picture has stopped.";
        dialog.reject();
    });
    EXPECT_FALSE(device->showDialog());
}

TEST_F(WebcamSettingsTest, UsesTheActiveWindowAsTheDialogsParent) {
    QWidget window;
    window.show();
    QApplication::setActiveWindow(&window);
    const DeviceHandle device = open({});
    dialogs.plan([&](QDialog& dialog) {
        EXPECT_EQ(dialog.parentWidget(), &window);
        dialog.reject();
    });
    device->showDialog();
}

TEST_F(WebcamSettingsTest, DisablesFormatSettingsDuringARecording) {
    const DeviceHandle device = open({});
    // With false, the format controls are locked. ChangesTheFrameSizeDuringAcquisition passes true
    // and can still open the format dialog with control 1003.
    ASSERT_TRUE(device->prepareRecord(false));
    ASSERT_TRUE(device->recordFrame(false));
    dialogs.plan([](QDialog& dialog) {
        for (const int control : {1000, 1003, 1007, 1014})
            EXPECT_FALSE(PlannedDialogs::control<QWidget>(dialog, control)->isEnabled()) << control;
        // Image controls don't alter the frame format and therefore stay available.
        EXPECT_TRUE(PlannedDialogs::control<QWidget>(dialog, 1002)->isEnabled());
        dialog.reject();
    });
    device->showDialog();
}

/// When a device is reconnected, it may get another number, and it has lost its settings without power.
TEST_F(WebcamSettingsTest, RestoresImageControlsAfterReconnecting) {
    webcam->inputs = {"Composite", "S-Video"};
    webcam->standards = {{V4L2_STD_NTSC, "NTSC"}, {V4L2_STD_PAL, "PAL"}, {V4L2_STD_PAL_BG, "PAL-BG"}};
    // Makes the click on "detect" below end in the planned message "There is no signal."
    webcam->signalError = ENOLINK;
    DeviceHandle device = open({});
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1002)->click();
        dialog.reject();
    });
    dialogs.plan([](QDialog& dialog) {
        auto* const standard = dialog.findChild<QComboBox*>("Standard:");
        choose(*standard, "PAL");
        choose(*dialog.findChild<QComboBox*>("Input:"), "S-Video");
        // Choosing an input has reset the standard from PAL to NTSC. When settings are restored,
        // the input must therefore come before the standard, or PAL-BG would be lost.
        EXPECT_EQ(standard->currentText(), "NTSC");
        choose(*standard, "PAL-BG");
        EXPECT_EQ(standard->currentText(), "PAL-BG");
        dialog.findChild<QWidget*>("Brightness")->findChild<QSlider*>()->setValue(7);
        // The exposure can't be changed at first.
        choose(*dialog.findChild<QComboBox*>("Auto Exposure"), "Manual Mode");
        dialog.findChild<QWidget*>("Exposure Time, Absolute")->findChild<QSlider*>()->setValue(77);
        // Makes the mode a later change than the exposure time that depends on it. Restoring must
        // still set the mode first, so it can't just follow the order of the latest changes.
        choose(*dialog.findChild<QComboBox*>("Auto Exposure"), "Manual Mode");
        dialog.findChild<QAbstractButton*>("detect")->click();
        dialog.reject();
    });
    dialogs.planMessage("There is no signal.");
    device->showDialog();

    unplug(0);
    // Proves that unplugging has reset the webcam, so the values checked below must have been
    // restored by the driver.
    EXPECT_EQ(webcam->input(), 0);
    plug(0, webcam);
    openAgain(device);
    EXPECT_EQ(webcam->input(), 1);
    EXPECT_EQ(webcam->standard(), V4L2_STD_PAL_BG);
    EXPECT_EQ(webcam->controlValue(V4L2_CID_BRIGHTNESS), 7);
    EXPECT_EQ(webcam->controlValue(V4L2_CID_EXPOSURE_ABSOLUTE), 77);

    // Another model in the same socket has its own settings.
    const auto other = std::make_shared<SimulatedWebcam>();
    other->name = "Other webcam";
    unplug(0);
    plug(0, other);
    openAgain(device);
    // 128 is the untouched brightness, not the 7 stored for the first webcam, although both use
    // the same socket.
    EXPECT_EQ(other->controlValue(V4L2_CID_BRIGHTNESS), 128);
}

TEST_F(WebcamSettingsTest, SelectsTheHighestBitDepthForGrayscaleDevices) {
    webcam->modes = {{V4L2_PIX_FMT_GREY, 64, 48, 30}, {V4L2_PIX_FMT_Y16, 64, 48, 30}};
    plug(1, std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-2"));
    const Common::ProfileFile file("dshowcam_x64.ini");
    // The latest settings ask for 16-bit YUV, which the grayscale webcam doesn't have. The dialog
    // replaces it with the deeper of the two gray formats.
    const DirectShowConfig color{.pixelType = 4};
    file.writeBlock("Stored Configuration", "Settings", &color, sizeof color);
    dialogs.plan([](QDialog& dialog) {
        QComboBox& device = *list(dialog, 1000);
        const QComboBox& type = *list(dialog, 1007);
        EXPECT_EQ(type.currentText(), "16-bit Monochrome");
        device.setCurrentIndex(1);
        emit device.activated(1);
        // The YUV type from the latest settings comes back for a device that supports it, instead
        // of the monochrome type shown before.
        EXPECT_EQ(type.currentText(), "16-bit YUV");
        device.setCurrentIndex(0);
        emit device.activated(0);
        // An empty timeout is accepted and becomes 3000, as checked below.
        PlannedDialogs::control<QLineEdit>(dialog, 1006)->clear();
        accept(dialog);
    });
    const DeviceHandle device = openNew();
    EXPECT_EQ(device->dataType()->toString(), "Monochrome 16-bit 64x48");
    EXPECT_EQ(configOf(*device).timeout, 3000u);
    DirectShowConfig latest;
    file.readBlock("Stored Configuration", "Settings", &latest, sizeof latest);
    EXPECT_EQ(latest.pixelType, 4) << "The next device may have colours.";
}

TEST_F(WebcamSettingsTest, OffersStandardSizesIfTheDeviceSupportsAnySize) {
    webcam->takesAnySize = true;
    webcam->modes = {{V4L2_PIX_FMT_YUYV, 1000, 700, 30}};
    const DeviceHandle device = open({});
    EXPECT_EQ(device->dataType()->toString(), "BGR24 1000x700");
    dialogs.plan([](QDialog& dialog) {
        PlannedDialogs::control<QAbstractButton>(dialog, 1003)->click();
        dialog.reject();
    });
    dialogs.plan([](QDialog& dialog) {
        auto* const size = dialog.findChild<QComboBox*>("size");
        // The present size of 1000 x 700 isn't a standard one, but is listed as well, so that the
        // current choice can be shown.
        EXPECT_EQ(entries(*size), QStringList({"320 x 240", "640 x 480", "720 x 480", "720 x 576",
                                               "800 x 600", "1000 x 700"}));
        dialog.reject();
    });
    device->showDialog();
}

TEST_F(WebcamSettingsTest, StoresTheLatestSettingsInTheOemFolder) {
    const Common::ProfileFile location("rivora7_64.ini");
    location.writeText("General", "OEMConfigLocation", "Other\\Program");
    // The folder from OEMConfigLocation is relative to the user folder, its backslash becomes a
    // path separator, and "Config" is added to it.
    const Common::ProfileFile latest(std::string(Common::System::userFolder().c_str()) +
                                     "/Other/Program/Config/dshowcam_x64.ini");
    const DirectShowConfig config{.timeout = 5};
    latest.writeBlock("Stored Configuration", "Settings", &config, sizeof config);
    dialogs.plan([](QDialog& dialog) {
        auto* const timeout = PlannedDialogs::control<QLineEdit>(dialog, 1006);
        // The 5 can't come from the usual place, so it shows that the other folder is used for
        // reading, too.
        EXPECT_EQ(timeout->text(), "5");
        timeout->setText("6");
        accept(dialog);
    });
    openNew();
    EXPECT_THAT(latest.readText("Stored Configuration", "Settings", ""), StartsWith("06000000"));
    // Other tests would look for their latest settings in the other folder if this file remained.
    std::filesystem::remove(location.path());
}

// A device that can't be used

TEST_F(WebcamSettingsTest, ReportsWhyADeviceCannotBeUsed) {
    const struct {
        const char* problem;
        std::function<void()> cause;
    } atOpening[] = {
        {"No video capture devices could be found.", [] { unplug(0); }},
        {"You have no right to use this device.", [this] { webcam->isForbidden = true; }},
        {"The device has no pictures that can be shown, only these: H264.",
         [this] {
             webcam->modes = {{V4L2_PIX_FMT_H264, 640, 480, 30}};
         }},
    };
    // The end of the loop plugs the webcam in and permits its use again, but doesn't restore its
    // modes. The H264 case must therefore stay last.
    for (const auto& [problem, cause] : atOpening) {
        SCOPED_TRACE(problem);
        cause();
        dialogs.planMessage(problem, QMessageBox::Abort);
        EXPECT_THAT(raisedText([] { open({}); }), HasSubstr("failed to initialize"));
        dialogs.planMessage(problem, QMessageBox::Ignore);
        // After Ignore, the device opens without usable hardware and takes its data type from the
        // configuration alone: pixel type 4 and 800 x 600. The problem is then reported again by
        // prepareRecord().
        const DeviceHandle device = open({.pixelType = 4, .width = 800, .height = 600});
        EXPECT_EQ(device->dataType()->toString(), "CbYCr 4:2:2 [BT.601] 8-bit 800x600");
        EXPECT_FALSE(device->prepareRecord(true));
        EXPECT_THAT(device->errorString().toStdString(), HasSubstr(problem));
        webcam->isForbidden = false;
        plug(0, webcam);
    }
}

TEST_F(WebcamSettingsTest, ReportsMissingPermissionOnlyIfNoDeviceCanBeOpened) {
    DeviceHandle device = open({});
    webcam->isForbidden = true;
    dialogs.planMessage("You have no right to use this device.", QMessageBox::Ignore);
    openAgain(device);

    // Next to a device that can be opened, the forbidden one isn't listed.
    const auto other = std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-2");
    other->name = "Other webcam";
    plug(1, other);
    // Once another device can be opened, the message changes from missing permission to a missing
    // connection. Retry leads to the settings dialog, where the handler below picks the other
    // webcam.
    dialogs.planMessage("The camera's device isn't connected.", QMessageBox::Retry);
    dialogs.plan([](QDialog& dialog) {
        EXPECT_EQ(entries(*list(dialog, 1000)), QStringList("Other webcam"));
        list(dialog, 1000)->setCurrentIndex(0);
        accept(dialog);
    });
    openAgain(device);
    EXPECT_TRUE(device->prepareRecord(true));
}

TEST_F(WebcamSettingsTest, ListsAlternativesToAnUnsupportedFormat) {
    webcam->modes = {
        {V4L2_PIX_FMT_YUYV, 64, 48, 30}, {V4L2_PIX_FMT_GREY, 64, 48, 30}, {V4L2_PIX_FMT_Y16, 80, 60, 30}};
    // Pixel type 9 is 16-bit monochrome, which exists at 80 x 60, while the present size is 64 x
    // 48. The two modes of that size yield four pixel types, since YUYV can also be converted to
    // both RGB types.
    dialogs.planMessage("Please choose another video format.\n"
                        "Sizes for \"16-bit Monochrome\": 80 x 60.\n"
                        "Pixel types for the present size: 24-bit RGB (888), 32-bit RGB (888A), 16-bit YUV, "
                        "8-bit Monochrome.",
                        QMessageBox::Ignore);
    open({.pixelType = 9});
}

TEST_F(WebcamSettingsTest, SelectsTheLargestSizeIfTheCurrentOneNeedsH264) {
    // The largest mode is left out because H264 can't be shown. Of the others, 1920 x 1080 wins
    // although it is neither the first nor the last.
    webcam->modes = {{V4L2_PIX_FMT_H264, 3840, 2160, 30},
                     {V4L2_PIX_FMT_MJPEG, 1280, 720, 30},
                     {V4L2_PIX_FMT_MJPEG, 1920, 1080, 30},
                     {V4L2_PIX_FMT_MJPEG, 640, 480, 30}};
    EXPECT_EQ(open({})->dataType()->toString(), "BGR24 1920x1080");
}

TEST_F(WebcamSettingsTest, AdoptsTheFormatSetByAnotherProgram) {
    // Without a list of sizes, the driver has to take the one that is set in the device.
    webcam->listsSizes = false;
    const DeviceHandle device = open({});
    EXPECT_EQ(device->dataType()->toString(), "BGR24 640x480");
    unplug(0);
    webcam->modes = {{V4L2_PIX_FMT_YUYV, 720, 576, 25}};
    plug(0, webcam);
    // The first attempt fails because the size is no longer 640 x 480, but it adopts the new one.
    // The caller can thus read the changed data type before it tries again.
    EXPECT_FALSE(device->prepareRecord(true));
    EXPECT_EQ(device->dataType()->toString(), "BGR24 720x576");
    EXPECT_TRUE(device->prepareRecord(true));
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(WebcamSettingsTest, ReportsADeviceInUseUntilItIsFree) {
    const DeviceHandle device = open({});
    webcam->isBusy = true;
    EXPECT_FALSE(device->prepareRecord(true));
    EXPECT_THAT(device->errorString().toStdString(), HasSubstr("Another program is using the device."));
    webcam->isBusy = false;
    // The same handle works as soon as the device is free, without being opened again.
    EXPECT_TRUE(device->prepareRecord(true));

    dialogs.planMessage("locked\nby another device", QMessageBox::Ignore);
    const DeviceHandle second = open({});
    EXPECT_FALSE(second->prepareRecord(true));
    // The second camera doesn't interrupt the first one.
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(WebcamSettingsTest, FindsAReconnectedDeviceUnderAnotherNumber) {
    const DeviceHandle device = open({});
    ASSERT_TRUE(device->prepareRecord(true));
    ASSERT_TRUE(device->recordFrame(true));
    // Drops earlier messages, so that the check below sees just those about unplugging.
    messages.clear();
    unplug(0);
    EXPECT_FALSE(device->recordFrame(true));
    // The first call after unplugging fails at once, while this one waits. It runs in another
    // thread because Stop has to end it from here.
    auto waiting = std::async(std::launch::async, [&] { return device->recordFrame(true); });
    EXPECT_EQ(waiting.wait_for(50ms), std::future_status::timeout) << "It is asked over and over.";
    device->notify(DeviceDriver::Stop);
    EXPECT_FALSE(waiting.get());
    // Two calls have failed, but the message appears once.
    EXPECT_THAT(messages, ElementsAre(HasSubstr("The device has been unplugged.")));

    // This device precedes the webcam in the list, and has its previous device file.
    const auto other = std::make_shared<SimulatedWebcam>("usb-0000:00:14.0-0");
    other->modes = {{V4L2_PIX_FMT_GREY, 64, 48, 30}};
    plug(0, other);
    // The webcam is recognized by its socket and not by its number, so the device that took over
    // number 0 must not be used in its place.
    EXPECT_FALSE(device->prepareRecord(true));
    plug(4, webcam);
    ASSERT_TRUE(device->prepareRecord(true)) << device->errorString().toStdString();
    EXPECT_TRUE(device->recordFrame(true));
    // The index is the position in the list, not the device number 4: the other device comes first
    // with index 0.
    EXPECT_EQ(configOf(*device).deviceIndex, 1);
}

} // namespace
