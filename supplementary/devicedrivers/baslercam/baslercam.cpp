/*
 * Creates the driver's device for a host and returns it only if it could be opened; otherwise the
 * result is null.
 */
#include "supplementary/devicedrivers/baslercam/pylon_driver_device.h"

namespace DeviceDriver {

const char* const label = "Pylon Device Driver";

std::unique_ptr<Device> openDevice(const Host& host, const OpenParameters& parameters) {
    auto device = std::make_unique<PylonDriverDevice>(host);
    if (!device->open(parameters))
        return {};
    return device;
}

} // namespace DeviceDriver
