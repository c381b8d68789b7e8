#pragma once

#include "application/engine/cameras/camera.h"

#include <QString>

namespace Ostrel {

/// Returns the path of the icon file for what a camera is doing. Empty if it isn't doing anything.
QString cameraStateIcon(const Camera& camera);

} // namespace Ostrel
