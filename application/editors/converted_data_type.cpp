/*
 * Builds a conversion from the enabled steps and asks it what comes out for the camera's own data
 * type.
 */
#include "application/editors/converted_data_type.h"

#include "application/engine/hosting/camera_conversion.h"

namespace Ostrel {

Common::DataTypeHandle convertedDataType(const Camera& camera, const Common::Conversion::Sequence& steps,
                                         std::string* loadErrors) {
    const Common::DataTypeHandle type = camera.dataType(false);
    // On this path, `loadErrors` keeps what the caller put there.
    if (!type)
        return {};
    CameraConversion conversion(camera.key(), CameraConversion::enabledSteps(steps));
    if (loadErrors)
        *loadErrors = conversion.loadErrors();
    return conversion.outputDataType(type);
}

} // namespace Ostrel
