#include "tests/supplementary/devicedrivers/common/drivers.h"

#include "tests/supplementary/devicedrivers/common/sample_camera/sample_config.h"
#include "tests/virtual_camera.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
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
    {"sample_camera", sampleCamera, halveFrames},
    {"virtcam", virtualCamera, chooseOtherPixels},
};
