#include "supplementary/devicedrivers/rtspcam/network_camera.h"

#include <QCalendar>

namespace DeviceDriver {

const char* const label = "RTSP IP Camera Device Driver";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    // Cameras' threads write dates: Qt may hand its calendar to the second one before it is whole.
    QCalendar();
    auto camera = std::make_unique<NetworkCamera>(host);
    if (parameters.config)
        camera->restoreConfig(parameters.config);
    else if (!camera->setUp(parameters.parent))
        return {};
    camera->describe(parameters.info);
    return camera;
}

} // namespace DeviceDriver
