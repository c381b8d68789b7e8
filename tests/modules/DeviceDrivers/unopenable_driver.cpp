#include "interfaces/device_driver.h"

#include <QtGlobal>

#include <algorithm>

/// A module with the type of a driver, but without a function to open it.

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    std::copy_n(DeviceDriver::filterType, std::size(DeviceDriver::filterType), type);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t*) {}

} // extern "C"
