#pragma once

#include "interfaces/device_driver.h"

#include <array>

namespace DeviceDriver {

/// Interface for cameras with special requests, which filters and windows send through the host.
class GeneralControl {
public:
    using Arguments = std::array<Argument, 8>;

    virtual ~GeneralControl() noexcept(false);

    /// Returns the result of the request, or 0 if it is unknown. Called on any thread.
    virtual int generalControl(int request, const Arguments& arguments) = 0;
};

} // namespace DeviceDriver
