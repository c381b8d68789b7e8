#include "supplementary/devicedrivers/genicam/driver/transports.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#if __has_include("supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h")
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h"
#define HAS_USB3
#endif

std::shared_ptr<GenicamCameraManager> makeCameraManager(const std::string& model, CameraServices& services) {
    if (model == "GigE Vision")
        return std::make_shared<GigeCameraManager>(services);
#ifdef HAS_USB3
    if (model == "USB3 Vision")
        return std::make_shared<U3VCameraManager>(services);
#endif
    Common::raise("There are no cameras of the type \"" + model + "\".");
}
