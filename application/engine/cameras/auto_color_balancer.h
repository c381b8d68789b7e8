#pragma once

#include "application/engine/cameras/get_frame.h"

#include <memory>
#include <optional>

namespace Ostrel {

/// Balances a camera's colours once: measures a frame of it as the steps before its last "rgbmap"
/// make it, and replaces that step, or appends one, with gains that make the frame grey on
/// average. Until it has measured, the camera's conversion stays as it is. The main thread's own.
class AutoColorBalancer {
public:
    /// A live camera is balanced by its next frame, for which it waits up to 5 seconds, a recorded
    /// one by the frame that is shown, whose time is given. `failed` hears why nothing was
    /// balanced, always after the constructor has returned. Destroyed before, it does nothing more.
    AutoColorBalancer(const CameraHandle& camera, std::optional<Common::Timestamp> shownFrame,
                      GetFrame::ErrorCallback failed);

    /// Whether frames of the type, the camera's after its conversion, can be balanced.
    static bool isSupported(const Common::DataTypeHandle& type);

private:
    const CameraHandle m_camera;
    std::unique_ptr<QObject> m_request;
};

} // namespace Ostrel
