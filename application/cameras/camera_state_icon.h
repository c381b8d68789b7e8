#pragma once

#include "application/engine/cameras/camera.h"

#include <QString>

namespace Ostrel {

/// The icon file for what a camera is doing; empty when it does nothing.
QString cameraStateIcon(const Camera& camera);

} // namespace Ostrel
