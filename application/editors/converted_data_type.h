#pragma once

#include "application/engine/operations/camera.h"

namespace Ostrel {

/// What the camera's frames become by those of the steps that are switched on; empty while it is
/// unknown what they are. Raises, telling why, when the steps can't be done.
Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps);

} // namespace Ostrel
