#pragma once

#include "application/engine/cameras/camera_frame.h"

namespace Ostrel {

/// Receives frames from a `FrameSource`. The source keeps a plain pointer to the receiver from
/// `addFrameListener` until `removeFrameListener` has returned, and doesn't call the receiver after that.
class NotifyCameraFrame {
public:
    /// Called on the thread of the acquisition, review or export, so it must be quick. Returns false if the
    /// receiver can't take the frame now. A review then offers the frame again until it is taken, and so does
    /// an export with its last frame. Live acquisitions don't.
    virtual bool notifyFrame(CameraFrame::Handle frame) = 0;
    /// Returns true if the receiver wants to get the earlier frames that are needed to decode its first live
    /// frame.
    virtual bool wantsPrerollFrames() const { return false; }

protected:
    ~NotifyCameraFrame() = default;
};

} // namespace Ostrel
