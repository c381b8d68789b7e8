/*
 * Declares the factory that searches several transports at once and creates devices for the
 * cameras found.
 */
#pragma once

#include "supplementary/devicedrivers/baslercam/pylon/device.h"

#include <vector>

namespace Pylon {

using DeviceInfoList = std::vector<CDeviceInfo>;

/// Finds the cameras of all transports and manufacturers.
class CTlFactory {
public:
    using Transports = std::vector<std::shared_ptr<GenicamCameraManager>>;

    explicit CTlFactory(Transports transports) : m_transports(std::move(transports)) {}

    /// Thread-safe.
    DeviceInfoList EnumerateDevices(const GenicamCameraManager::SearchOptions& options) const;
    // The device isn't connected yet; that takes a call of Open.
    std::shared_ptr<IPylonDevice> CreateDevice(const CDeviceInfo& info) const;

private:
    // Never changes after construction, so reading it needs no lock.
    const Transports m_transports;
};

} // namespace Pylon
