#pragma once

#include "application/engine/cameras/get_frame.h"

#include <memory>
#include <optional>

namespace Ostrel {

/// Balances a camera's colors once. Main thread only.
///
/// Measures a frame as it is before the last "rgbmap" step of the camera's conversion. Then replaces that
/// step, or appends one, with gains that make the frame gray on average. Until then, the conversion stays as
/// it is.
class AutoColorBalancer {
public:
    /// For a live camera, waits up to 5 seconds for the next frame and measures it. For a review camera,
    /// measures the frame being shown, whose time is `shownFrame`. On failure, calls `failed` with the
    /// reason, but never before the constructor has returned. If this object is destroyed before the
    /// measurement, nothing happens.
    AutoColorBalancer(const CameraHandle& camera, std::optional<Common::Timestamp> shownFrame,
                      GetFrame::ErrorCallback failed);

    /// Returns true if frames of this type can be balanced. `type` is the camera's data type after its
    /// conversion.
    static bool isSupported(const Common::DataTypeHandle& type);

private:
    const CameraHandle m_camera;
    std::unique_ptr<QObject> m_request;
};

} // namespace Ostrel
