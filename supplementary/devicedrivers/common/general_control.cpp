/*
 * Passes special requests from the host to the camera, with the eight separate arguments packed in
 * order into one array. An exception is logged and gives 0, just like an unknown request.
 */
#include "supplementary/devicedrivers/common/general_control.h"

#include "supplementary/devicedrivers/common/call_device.h"

using namespace DeviceDriver;

GeneralControl::~GeneralControl() noexcept(false) = default;

extern "C" Q_DECL_EXPORT int sdGeneralControl(void* driver, int request, Argument a1, Argument a2,
                                              Argument a3, Argument a4, Argument a5, Argument a6, Argument a7,
                                              Argument a8) {
    return callDevice<GeneralControl>(driver, ReportStyle::LogMessage, [&](GeneralControl& camera) {
        return camera.generalControl(request, {a1, a2, a3, a4, a5, a6, a7, a8});
    });
}
