#include "supplementary/devicedrivers/rtspcam/network_camera.h"

#include <QCalendar>

namespace DeviceDriver {

const char* const label = "RTSP IP Camera Device Driver";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    // Initialize Qt's calendar here. The cameras' threads format dates, and if two threads did this for the
    // first time at once, one of them could get an incomplete calendar.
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
