#include "supplementary/devicedrivers/genicam/driver/transports.h"

#include "common/system/raise.h"
#include "supplementary/devicedrivers/genicam/gige/gige_camera_manager.h"
#include "supplementary/devicedrivers/genicam/usb3/u3v_camera_manager.h"

std::shared_ptr<GenicamCameraManager> makeCameraManager(const std::string& model, CameraServices& services) {
    if (model == "GigE Vision")
        return std::make_shared<GigeCameraManager>(services);
    if (model == "USB3 Vision")
        return std::make_shared<U3VCameraManager>(services);
    Common::raise("There are no cameras of the type \"" + model + "\".");
}
