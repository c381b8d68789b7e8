#include "interfaces/device_driver.h"

#include <QtGlobal>

#include <algorithm>

/// Exports only the functions that a driver must have. It can open every identifier except "absent".

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    std::copy_n(DeviceDriver::filterType, std::size(DeviceDriver::filterType), type);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t*) {}
Q_DECL_EXPORT void* sdOpen(DeviceDriver::HostHandle, int, StreamingDeviceInfo* info, const void*, void*,
                           DeviceDriver::HostCallback, int*, const char16_t* identifier, char16_t*, char16_t*,
                           char16_t*) {
    static int device;
    info->dataKind = StreamingDeviceInfo::Video;
    info->width = info->height = info->bytesPerPixel = 1;
    return std::u16string_view(identifier) == u"absent" ? nullptr : &device;
}
Q_DECL_EXPORT int sdClose(void*) {
    return 1;
}

} // extern "C"
