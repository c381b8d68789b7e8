#pragma once

#include "application/engine/cameras/notify_camera_frame.h"

namespace Ostrel {

/// Delivers one camera's frames: its live acquisition, a review or an export.
class FrameSource {
public:
    virtual ~FrameSource() = default;

    /// Adding a receiver twice changes nothing.
    virtual void addFrameListener(NotifyCameraFrame* receiver) = 0;
    /// The receiver isn't called any more once this has returned. That may mean to wait for a
    /// delivery under way: the caller holds no lock that a receiver takes.
    virtual void removeFrameListener(NotifyCameraFrame* receiver) = 0;
};

} // namespace Ostrel
