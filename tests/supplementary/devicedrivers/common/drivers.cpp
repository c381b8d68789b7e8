/*
 * Supplies the cameras behind `testedDrivers`. For each driver, functions fill the settings block
 * of a `StoredCamera` and, where needed, start a simulated counterpart such as a webcam, a network
 * peer or a clip file. Counterparts held in function-local statics are created on first use and
 * shared by later calls. The functions that change a format operate the driver's own dialog,
 * usually from a zero timer that fires once the dialog runs its event loop.
 */
#include "tests/supplementary/devicedrivers/common/drivers.h"

#include "supplementary/devicedrivers/baslercam/pylon_driver_config.h"
#include "supplementary/devicedrivers/dshowcam/direct_show_config.h"
#include "supplementary/devicedrivers/genicam/config_block.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"
#include "tests/network_camera.h"
#include "tests/supplementary/devicedrivers/common/sample_camera/sample_config.h"
#include "tests/supplementary/devicedrivers/dshowcam/simulation/simulated_webcam.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_network.h"
#include "tests/supplementary/devicedrivers/genicam/gige/camera_peer.h"
#include "tests/supplementary/devicedrivers/rtspcam/scripted_camera.h"
#include "tests/supplementary/devicedrivers/virtcam/avi_file.h"
#include "tests/virtual_camera.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>

#include <stdexcept>

namespace {

StoredCamera virtualCamera(const QString& clip) {
    return {.model = "Virtual Camera", .config = virtualCameraSettings({}, clip).DriverSettings};
}
StoredCamera testClip(int) {
    return virtualCamera({});
}
StoredCamera pictureEachHour() {
    AviFile file;
    // An AVI file plays `rate / scale` pictures per second, so 1 / 3600 means one picture per
    // hour.
    file.rate = 1;
    file.scale = 3600;
    file.addPicture("abc");
    QFile clip(QDir::home().filePath("slow.avi"));
    // `QFile` buffers what is written. The clip is complete when `clip` is destroyed on return,
    // which is before the caller can open the camera.
    if (!clip.open(QIODevice::WriteOnly) || clip.write(file.bytes()) < 0)
        throw std::runtime_error("The slow clip can't be written.");
    return virtualCamera(clip.fileName());
}
void chooseOtherPixels(StreamingDevice& device) {
    // `showDialog` blocks until the dialog closes, so the input must be queued beforehand. The
    // timer fires inside the dialog's event loop, when `activeModalWidget` returns the dialog.
    // Without the final click, the test would hang.
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        dialog->findChild<QComboBox*>("1060")->setCurrentText("24-bit RGB");
        dialog->findChild<QAbstractButton*>("1")->click();
    });
    device.showDialog();
}

// Sockets 0 to 2 hold webcams that deliver frames, and the last one stays silent.
constexpr int idleSocket = 3;
StoredCamera webcam(int number) {
    // The static variable exists for its initializer, which plugs in the webcams once. Repeating
    // it on each call would replace webcams that are in use.
    [[maybe_unused]] static const bool arePluggedIn = [] {
        for (int socket = 0; socket <= idleSocket; ++socket) {
            const auto webcam = std::make_shared<SimulatedWebcam>("usb-" + std::to_string(socket));
            webcam->setDeliversNoFrames(socket == idleSocket);
            plug(socket, webcam);
        }
        return true;
    }();
    StoredCamera camera{.model = "Webcam or frame grabber"};
    // Constructs the settings directly in the bytes of the block, so fields not set below keep
    // their defaults.
    auto* const config = new (camera.config.data()) DirectShow::StoredConfig;
    config->settings.deviceIndex = number;
    // The long timeout keeps a call on the idle webcam waiting until the test stops it. With a
    // short one, the call would end by itself.
    config->settings.timeout = 600'000;
    return camera;
}
StoredCamera idleWebcam() {
    return webcam(idleSocket);
}
void chooseMonochrome(StreamingDevice& device) {
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        dialog->findChild<QComboBox*>("1007")->setCurrentText("8-bit Monochrome");
        dialog->findChild<QAbstractButton*>("1")->click();
    });
    device.showDialog();
}

StoredCamera genicamCamera(int number) {
    StoredCamera camera{.model = "GigE Vision"};
    auto* const config = new (camera.config.data()) GenicamConfigBlock;
    // Camera numbers start at 0 and identifiers at 1, so number 0 becomes "1" and the idle camera
    // 3 becomes "4".
    setConfigText(config->cameraIdentifier, std::to_string(number + 1));
    return camera;
}
StoredCamera idleGenicamCamera() {
    return genicamCamera(3);
}
void chooseLargerCamera(StreamingDevice& device) {
    // The page doesn't offer other cameras while this one is live.
    device.endRecord();
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        auto* const cameras = dialog->findChild<QComboBox*>("cameras");
        // The page only starts to search for cameras once it is shown.
        while (cameras->findData("3") < 0)
            QCoreApplication::processEvents();
        cameras->setCurrentIndex(cameras->findData("3"));
        // Qt emits `activated` for choices made by the user, not for `setCurrentIndex`, so the
        // page would miss the choice without this.
        emit cameras->activated(cameras->currentIndex());
        // Lets the page handle events caused by the choice before the dialog is accepted.
        QCoreApplication::processEvents();
        dialog->findChild<QPushButton*>("ok")->click();
    });
    device.showDialog();
}

/// Must be created before `main`, while the process has only one thread.
const CameraNetwork network;
std::string networkProblem() {
    return network.problem().toStdString();
}
StoredCamera pylonCamera(int number) {
    // The peers are created once and stay alive for all later calls, because opened cameras depend
    // on them.
    static const auto peers = [] {
        constexpr std::uint32_t usualWidth = 320, largerWidth = 400;
        std::vector<std::unique_ptr<CameraPeer>> cameras;
        for (const std::uint64_t key : {1, 2, 3, 4}) {
            cameras.push_back(std::make_unique<CameraPeer>(
                CameraPeer::Setup{.key = key, .address = QHostAddress(quint32(0x0A4E0002 + key))}));
            // The peer with key 3 is the one `chooseLargerCamera` selects. Its width of 400
            // instead of 320 is what makes the format differ.
            cameras.back()->set(CameraPeer::Width, key == 3 ? largerWidth : usualWidth);
        }
        // The last camera never sends a frame.
        cameras.back()->onAcquisition([](bool) {});
        return cameras;
    }();
    StoredCamera camera{.model = "Basler pylon"};
    auto* const config = new (camera.config.data()) PylonDriverConfig;
    setConfigText(config->serialNumber, std::to_string(number + 1));
    config->timeout = 600'000;
    return camera;
}
StoredCamera idlePylonCamera() {
    return pylonCamera(3);
}

StoredCamera networkCamera(const QByteArray& url) {
    StoredCamera camera;
    auto* const config = new (camera.config.data()) IpCameraConfig;
    config->setUrl(CameraUrl(url));
    config->frameTimeout = 1'000'000;
    return camera;
}
StoredCamera networkCamera(int) {
    // Both camera numbers lead to this one server, which must outlive the function because the
    // settings hold just its URL.
    static const TestNetworkCamera camera;
    return networkCamera(camera.url());
}
StoredCamera idleNetworkCamera() {
    static const ScriptedCamera camera;
    return networkCamera(camera.url());
}
void raiseImageBufferSize(StreamingDevice& device) {
    QTimer::singleShot(0, qApp, [] {
        const QWidget* const dialog = QApplication::activeModalWidget();
        dialog->findChild<QLineEdit*>("imageBufferSize")->setText("640000");
        dialog->findChild<QAbstractButton*>("ok")->click();
    });
    device.showDialog();
}

StoredCamera sampleCamera(int) {
    StoredCamera camera{.model = "Sample"};
    // The default period of 5 ms gives up to 200 frames per second, well above the ten that the
    // tests need.
    new (camera.config.data()) SampleConfig;
    return camera;
}
StoredCamera idleSampleCamera() {
    StoredCamera camera = sampleCamera(0);
    // Replaces the default settings in the same bytes. The period is one hour in milliseconds, and
    // the width stays 64.
    new (camera.config.data()) SampleConfig{.period = 3'600'000};
    return camera;
}
void halveFrames(StreamingDevice& device) {
    // No timer is needed, because the sample driver's `showDialog` opens no window and returns at
    // once.
    device.showDialog();
}

} // namespace

// The names must match the module files without their suffix. Entries without a fifth member use
// the default `obstacle`, which never skips a test.
const std::vector<TestedDriver> testedDrivers{
    {"baslercam", pylonCamera, idlePylonCamera, chooseLargerCamera, networkProblem},
    {"dshowcam", webcam, idleWebcam, chooseMonochrome},
    {"genicam", genicamCamera, idleGenicamCamera, chooseLargerCamera},
    {"rtspcam", networkCamera, idleNetworkCamera, raiseImageBufferSize},
    {"sample_camera", sampleCamera, idleSampleCamera, halveFrames},
    {"virtcam", testClip, pictureEachHour, chooseOtherPixels},
};
