#pragma once

#include "application/engine/cameras/notify_camera_frame.h"

namespace Ostrel {

/// Delivers one camera's frames to any number of receivers. Windows take their frames from any source: a live
/// acquisition, a review or an export.
class FrameSource {
public:
    virtual ~FrameSource() = default;

    /// Adding a receiver twice changes nothing.
    virtual void addFrameListener(NotifyCameraFrame* receiver) = 0;
    /// Removes a receiver. The receiver is never called after this function returns.
    ///
    /// If the receiver is processing a frame, this function waits for it. So the caller must not hold a lock
    /// that the receiver takes; otherwise both would wait forever.
    virtual void removeFrameListener(NotifyCameraFrame* receiver) = 0;
};

} // namespace Ostrel
