#include "supplementary/devicedrivers/dshowcam/direct_show_device.h"

namespace DeviceDriver {

const char* const label = "Video Devices supported by Microsoft DirectShow";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    auto device = std::make_unique<DirectShow::DirectShowDevice>(host);
    if (!device->open(parameters.config, parameters.parent))
        return {};
    device->describe(parameters.info);
    return device;
}

} // namespace DeviceDriver
