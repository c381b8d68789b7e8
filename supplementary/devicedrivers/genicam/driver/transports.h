#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <memory>
#include <string>

/// Creates a manager for `model`, the type of camera that the user has chosen. Throws if the type is unknown.
std::shared_ptr<GenicamCameraManager> makeCameraManager(const std::string& model, CameraServices& services);
