#pragma once

#include "application/engine/cameras/camera_frame.h"

namespace Ostrel {

/// Receives frames. Whoever delivers them keeps the bare pointer from `addFrameListener` until
/// `removeFrameListener` has returned, and calls no receiver after that.
class NotifyCameraFrame {
public:
    /// Called on the thread of the acquisition, review or export; must be quick. False: not
    /// now, offer it again. Live acquisition doesn't.
    virtual bool notifyFrame(CameraFrame::Handle frame) = 0;
    /// Whether it wants to begin with a key frame, though that was delivered before: with all of a live
    /// camera's frames since the last one.
    virtual bool beginsWithKeyFrame() const { return false; }

protected:
    ~NotifyCameraFrame() = default;
};

} // namespace Ostrel
