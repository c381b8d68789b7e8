#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/hosting/camera_conversion.h"

#include <memory>
#include <set>

namespace Ostrel {

/// Applies steps of a camera's conversion to the frames that one window shows. A camera window has one for
/// the decoding step of a network camera, used on the thread of its `PictureDecoder`, and one for all other
/// steps, used on the main thread. Not thread-safe.
class DisplayConversion {
public:
    explicit DisplayConversion(CameraHandle camera) : m_camera(std::move(camera)) {}

    /// Sets the steps to apply. Must also be called when only the camera has changed, so that the filters are
    /// loaded again.
    void refresh(const Common::Conversion::Sequence& steps);
    /// Loads the filters again. Problems that have already been reported will be reported again.
    void restart();

    /// Returns the converted frame, or null if a step returns no frame. `recordingStart` is for steps that
    /// show the time since the start of the recording.
    ///
    /// If a step fails, this is reported to the user once, and the frame is returned without the full
    /// conversion. A frame that was compressed by its camera and isn't decoded by any step can't be shown:
    /// this is also reported once, and null is returned.
    Common::FrameHandle convert(Common::FrameHandle frame, Common::Timestamp recordingStart);

private:
    void reportFailure(const std::string& failure);
    void reportOnce(const std::string& what);

    const CameraHandle m_camera;
    Common::Conversion::Sequence m_steps;
    std::unique_ptr<CameraConversion> m_sequence;
    std::set<std::string> m_reported;
};

} // namespace Ostrel
