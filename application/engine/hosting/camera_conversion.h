#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/data_conversion_sequence.h"

namespace Ostrel {

/// Steps that convert one camera's frames, with all that their filters may ask of the program.
class CameraConversion : public Bastra::DataConversionWrapper::Sequence {
public:
    /// Frames are taken for live ones while the program shows live cameras; `isForRecording` is for a
    /// recorder, which may write for longer.
    CameraConversion(CameraKey camera, const Common::Conversion::Sequence& steps,
                     bool isForRecording = false);
};

} // namespace Ostrel
