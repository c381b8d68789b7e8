#pragma once

#include "application/engine/cameras/camera.h"

namespace Ostrel {

/// The data type that the camera's frames have after the steps that are switched on; empty while the camera's
/// data type is unknown. Raises, with the reason, if a step rejects them. Steps without their filter are left
/// out, as they are everywhere; `loadErrors` says why.
Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps,
                                         std::string* loadErrors = nullptr);

} // namespace Ostrel
