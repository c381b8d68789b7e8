#pragma once

#include "application/engine/cameras/camera.h"

namespace Ostrel {

/// Shows the dialog in which the user calibrates the live camera's sensor. What comes of it goes
/// into a step "nuccvt" at the end of the camera's conversion.
void calibrateSensor(const CameraHandle& camera, QWidget* parent);

} // namespace Ostrel
