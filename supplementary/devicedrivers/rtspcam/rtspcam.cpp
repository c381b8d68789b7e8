#include "supplementary/devicedrivers/rtspcam/network_camera.h"

#include <QCalendar>

namespace DeviceDriver {

const char* const label = "RTSP IP Camera Device Driver";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& opening) {
    // Cameras' threads write dates: Qt may hand its calendar to the second one before it is whole.
    QCalendar();
    auto camera = std::make_unique<NetworkCamera>(host);
    if (opening.config)
        camera->restoreConfig(opening.config);
    else if (!camera->setUp(opening.parent))
        return {};
    camera->describe(opening.info);
    return camera;
}

} // namespace DeviceDriver
