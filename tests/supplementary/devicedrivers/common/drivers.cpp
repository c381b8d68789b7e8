#include "tests/supplementary/devicedrivers/common/drivers.h"

#include "supplementary/devicedrivers/genicam/config_block.h"
#include "tests/supplementary/devicedrivers/common/sample_camera/sample_config.h"
#include "tests/virtual_camera.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QListWidget>
#include <QPushButton>
#include <QTimer>

namespace {

StoredCamera virtualCamera(int) {
    return {.model = "Virtual Camera", .config = virtualCameraSettings({}).DriverSettings};
}
void chooseOtherPixels(StreamingDevice& device) {
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        dialog->findChild<QComboBox*>("1060")->setCurrentText("24-bit RGB");
        dialog->findChild<QAbstractButton*>("1")->click();
    });
    device.showDialog();
}

StoredCamera genicamCamera(int number) {
    StoredCamera camera{.model = "GigE Vision"};
    auto* const config = new (camera.config.data()) GenicamConfigBlock;
    setConfigText(config->cameraIdentifier, std::to_string(number + 1));
    return camera;
}
void chooseLargerCamera(StreamingDevice& device) {
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        dialog->findChild<QListWidget*>()->setCurrentRow(2);
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    });
    device.showDialog();
}

StoredCamera sampleCamera(int) {
    StoredCamera camera{.model = "Sample"};
    new (camera.config.data()) SampleConfig;
    return camera;
}
void halveFrames(StreamingDevice& device) {
    device.showDialog();
}

} // namespace

const std::vector<TestedDriver> testedDrivers{
    {"genicam", genicamCamera, chooseLargerCamera},
    {"sample_camera", sampleCamera, halveFrames},
    {"virtcam", virtualCamera, chooseOtherPixels},
};
