#include "tests/planned_dialogs.h"
#include "tests/print_qt.h"
#include "tests/raised_text.h"
#include "tests/supplementary/devicedrivers/virtcam/virtual_camera_test.h"

#include <QComboBox>
#include <QLineEdit>

using namespace testing;

namespace {

/// Has an application object with a screen.
class VirtualCameraDialogTest : public VirtualCameraTest {
protected:
    static void setText(QDialog& dialog, int identifier, const QString& text) {
        control<QLineEdit>(dialog, identifier)->setText(text);
    }
    template <typename Control>
    static Control* control(QDialog& dialog, int identifier) {
        return PlannedDialogs::control<Control>(dialog, identifier);
    }
    static DeviceHandle openNew() {
        return std::make_unique<StreamingDevice>("New", "virtcam", nullptr, 0, "", nullptr, true, nullptr, 0);
    }

    static constexpr int ok = 1, cancel = 2;

private:
    int m_argc = 0;
    QApplication m_application{m_argc, nullptr};

protected:
    PlannedDialogs dialogs;
};

TEST_F(VirtualCameraDialogTest, SetsUpANewCamera) {
    dialogs.planClick(cancel);
    EXPECT_THAT(raisedText(openNew), HasSubstr("failed to initialize"));

    const QString clip = QString::fromStdString(foxClip());
    dialogs.plan([&](QDialog& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "Settings for New");
        EXPECT_EQ(control<QLineEdit>(dialog, 1003)->text(), clip);
        setText(dialog, 1003, "/no/such.avi");
        control<QAbstractButton>(dialog, 1021)->click();
        setText(dialog, 1071, "250");
        control<QComboBox>(dialog, 1060)->setCurrentText("Bayer Color");
        control<QAbstractButton>(dialog, ok)->click();
    });
    dialogs.planMessage("Virtual camera interface settings: Can't find AVI file \"/no/such.avi\"!");
    dialogs.plan([&](QDialog& dialog) {
        setText(dialog, 1003, clip);
        control<QAbstractButton>(dialog, ok)->click();
    });
    const DeviceHandle device = openNew();
    EXPECT_EQ(device->dataType()->toString(), "Bayer GBRG 8-bit 640x480");
    EXPECT_EQ(
        device->info().entry2Module,
        (QCoreApplication::applicationDirPath() + "/ConversionFilters/MosaicFilter.dll").toStdU16String());

    // The next new camera starts with the same settings.
    dialogs.planClick(ok);
    const CameraConfig next = configOf(*openNew());
    EXPECT_THAT(std::vector(&next.pixelFormat, &next.bytesPerPixel), ElementsAre(8, 0, 250));
}

TEST_F(VirtualCameraDialogTest, ChangesTheCameraOnlyWhenAccepted) {
    const DeviceHandle device = open(configFor(foxClip()));
    ASSERT_TRUE(device->prepareRecord(true));
    EXPECT_FALSE(device->showDialog());
    dialogs.planClick(ok);
    EXPECT_FALSE(device->showDialog()) << "nothing was changed";
    dialogs.plan([](QDialog& dialog) {
        setText(dialog, 1003, "");
        control<QAbstractButton>(dialog, ok)->click();
    });
    dialogs.planMessage("No valid AVI file selected!");
    dialogs.planClick(cancel);
    EXPECT_FALSE(device->showDialog());
    EXPECT_TRUE(device->recordFrame(true));

    dialogs.plan([](QDialog& dialog) {
        control<QComboBox>(dialog, 1060)->setCurrentIndex(0);
        control<QAbstractButton>(dialog, ok)->click();
    });
    EXPECT_TRUE(device->showDialog());
    EXPECT_EQ(device->dataType()->toString(), "Monochrome 8-bit 640x480");
    EXPECT_EQ(configOf(*device).pixelFormat, 0);
    ASSERT_TRUE(device->prepareRecord(true));
    EXPECT_TRUE(device->recordFrame(true));
}

TEST_F(VirtualCameraDialogTest, EnablesOnlyRelevantFields) {
    const auto enabled = [](QDialog& dialog) {
        std::string fields;
        for (const int field : {1003, 1004, 1060, 1071, 1063, 1064, 1065, 1066, 1067, 1068, 1052, 1069, 2})
            fields += control<QWidget>(dialog, field)->isEnabled() ? '1' : '0';
        return fields;
    };
    const DeviceHandle device = open(configFor(foxClip()));
    dialogs.plan([&](QDialog& dialog) {
        EXPECT_EQ(enabled(dialog), "1111000000001");
        control<QAbstractButton>(dialog, 1062)->click();
        control<QComboBox>(dialog, 1060)->setCurrentIndex(12);
        EXPECT_EQ(enabled(dialog), "1110111111101");
        control<QComboBox>(dialog, 1060)->setCurrentIndex(13);
        EXPECT_EQ(enabled(dialog), "1110000000111");
        dialog.reject();
    });
    device->showDialog();
}

TEST_F(VirtualCameraDialogTest, SuggestsAValidPixelLayout) {
    dialogs.plan([](QDialog& dialog) {
        const auto numbers = [&dialog] {
            return control<QLineEdit>(dialog, 1052)->text() + ' ' + control<QLineEdit>(dialog, 1069)->text();
        };
        auto* const format = control<QComboBox>(dialog, 1060);
        format->setCurrentText("N-bit Grayscale");
        EXPECT_EQ(numbers(), "2 16");
        format->setCurrentText("RGB XYZ");
        EXPECT_EQ(numbers(), "8 16");
        format->setCurrentText("N-bit Grayscale");
        setText(dialog, 1069, "8");
        control<QAbstractButton>(dialog, ok)->click();
        setText(dialog, 1052, "1");
        control<QAbstractButton>(dialog, ok)->click();
    });
    dialogs.planMessage("The bits of the channels don't fit the bytes per pixel!");
    EXPECT_EQ(openNew()->dataType()->toString(), "Monochrome 8-bit 640x480");
}

} // namespace
