#pragma once

#include "application/engine/cameras/camera.h"
#include "application/engine/hosting/camera_conversion.h"

#include <memory>
#include <set>

namespace Ostrel {

/// Applies steps of a camera's conversion to the frames that one camera window shows. Such a window has one
/// for the decoding step of a network camera, used on the thread of its `PictureDecoder`, and one for all
/// other steps, used on the main thread. Not thread-safe.
class DisplayConversion {
public:
    explicit DisplayConversion(CameraHandle camera) : m_camera(std::move(camera)) {}

    /// The camera or its conversion has changed.
    void refresh(const Common::Conversion::Sequence& steps);
    /// What goes wrong from now on is told even if it was told before.
    void restart();

    /// What can't be converted is told to the user once and comes back as it is. Empty when a
    /// step gives no frame, and for one that its camera has compressed and no step decodes. Some steps tell
    /// the time since the start of the recording.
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
