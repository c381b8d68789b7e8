#pragma once

#include "supplementary/devicedrivers/common/device.h"

#include <QtGlobal>

#include <type_traits>

namespace DeviceDriver {

/// Calls one of the device's interfaces for the host. If the call throws, reports that and returns `failure`.
template <typename Interface, typename Call, typename Result = std::invoke_result_t<Call, Interface&>>
Result callDevice(void* driver, ReportStyle style, Call call, Result failure = {}) noexcept {
    Device& device = *static_cast<Device*>(driver);
    try {
        return call(dynamic_cast<Interface&>(device));
    } catch (...) {
        device.reportException(style);
        return failure;
    }
}

} // namespace DeviceDriver
