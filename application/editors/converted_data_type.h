#pragma once

#include "application/engine/cameras/camera.h"

namespace Ostrel {

/// What the camera's frames become by those of the steps that are switched on; empty while it is
/// unknown what they are. Raises, telling why, when a step refuses them. Steps without their
/// filter are left out, as they are everywhere; `missing` tells which.
Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps,
                                         std::string* loadErrors = nullptr);

} // namespace Ostrel
