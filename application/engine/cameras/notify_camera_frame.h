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
    /// Whether it wants to have, before a live camera's next frame, the earlier ones that this needs.
    virtual bool wantsPrerollFrames() const { return false; }

protected:
    ~NotifyCameraFrame() = default;
};

} // namespace Ostrel
