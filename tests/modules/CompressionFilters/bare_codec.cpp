#include "interfaces/compression_filter.h"

#include <QtGlobal>

#include <algorithm>

/// Exports only the functions that a compression filter must have.

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    std::copy_n(CompressionFilterInterface::filterType, std::size(CompressionFilterInterface::filterType),
                type);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t*) {}
Q_DECL_EXPORT void* comfOpen(DeviceDriver::HostHandle, DeviceDriver::HostCallback) {
    static int filter;
    return &filter;
}

} // extern "C"
