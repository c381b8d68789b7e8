/*
 * Joins the cameras of all transports into one list, in the order of the transports. Each entry
 * shares ownership of its transport, through which a device created from it connects.
 */
#include "supplementary/devicedrivers/baslercam/pylon/tl_factory.h"

namespace Pylon {

DeviceInfoList CTlFactory::EnumerateDevices(const GenicamCameraManager::SearchOptions& options) const {
    DeviceInfoList devices;
    for (const auto& transport : m_transports)
        for (const QString& identifier : transport->deviceList(nullptr, options))
            devices.emplace_back(transport, identifier);
    return devices;
}

std::shared_ptr<IPylonDevice> CTlFactory::CreateDevice(const CDeviceInfo& info) const {
    return std::make_shared<IPylonDevice>(info);
}

} // namespace Pylon
