#pragma once

#include "interfaces/device_driver.h"

#include <array>

namespace DeviceDriver {

/// For a camera that answers requests of its own, which filters and windows pass through the host.
class GeneralControl {
public:
    using Arguments = std::array<Argument, 8>;

    virtual ~GeneralControl() noexcept(false);

    /// From any thread; 0 for an unknown request.
    virtual int generalControl(int request, const Arguments& arguments) = 0;
};

} // namespace DeviceDriver
