#pragma once

#include "application/engine/operations/camera_state.h"

#include <QString>

namespace Ostrel {

/// The icon file for what a camera is doing; empty when it does nothing.
QString cameraStateIcon(const CameraState& state);

} // namespace Ostrel
