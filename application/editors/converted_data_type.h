#pragma once

#include "application/engine/cameras/camera.h"

namespace Ostrel {

/// Returns the data type of the camera's frames after all enabled steps, or null if the camera's data type is
/// unknown. Throws, with the reason, if a step doesn't support the frames. Steps whose filters can't be
/// loaded are skipped, as they are everywhere; `loadErrors` receives the reasons.
Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps,
                                         std::string* loadErrors = nullptr);

} // namespace Ostrel
