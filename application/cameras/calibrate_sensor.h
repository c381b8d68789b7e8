#pragma once

#include "application/engine/cameras/camera.h"

namespace Ostrel {

/// Shows the dialog in which the user calibrates the sensor of a live camera. The result is stored in a step
/// "nuccvt" at the end of the camera's conversion.
void calibrateSensor(const CameraHandle& camera, QWidget* parent);

} // namespace Ostrel
