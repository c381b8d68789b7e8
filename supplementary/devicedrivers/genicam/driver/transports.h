#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <memory>
#include <string>

/// For the camera type that the user chose; raises for one that isn't known.
std::shared_ptr<GenicamCameraManager> makeCameraManager(const std::string& model, CameraServices& services);
