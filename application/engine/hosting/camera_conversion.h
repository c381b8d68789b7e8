#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/data_conversion_sequence.h"

namespace Ostrel {

/// Converts one camera's frames. The filters can use the program's services and access the camera.
class CameraConversion : public Bastra::DataConversionWrapper::Sequence {
public:
    /// Frames count as live while the program shows live cameras. With `isForRecording` they always do,
    /// because a recorder may still be writing after the program has switched to the review.
    CameraConversion(CameraKey camera, const Common::Conversion::Sequence& steps,
                     bool isForRecording = false);
};

} // namespace Ostrel
