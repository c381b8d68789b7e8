#pragma once

#include "supplementary/devicedrivers/common/device.h"

#include <QtGlobal>

#include <type_traits>

namespace DeviceDriver {

/// Calls a part of the camera for the host. Nothing is thrown into that: it gets `failure`.
template <typename Part, typename Call, typename Result = std::invoke_result_t<Call, Part&>>
Result guarded(void* driver, Telling telling, Call call, Result failure = {}) noexcept {
    Device& device = *static_cast<Device*>(driver);
    try {
        return call(dynamic_cast<Part&>(device));
    } catch (...) {
        device.tellException(telling);
        return failure;
    }
}

} // namespace DeviceDriver
