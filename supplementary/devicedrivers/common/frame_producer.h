#pragma once

#include "common/data/frame.h"

namespace DeviceDriver {

/// Interface for cameras that create their frames themselves, which saves the host from copying each frame.
/// Creating a new `Common::Buffer` for each frame is cheap, because its memory is recycled.
class FrameProducer {
public:
    virtual ~FrameProducer() noexcept(false);

    /// Prepares the camera to deliver frames of `dataType`. Throws if it can't.
    virtual void prepareRecord(const Common::DataTypeHandle& dataType, bool liveOnly) = 0;
    /// Waits for the next frame. Returns null if there is none, and as soon as the camera is stopped. If the
    /// frame has no timestamp, the host sets one.
    virtual Common::FrameHandle recordFrame(bool liveOnly) = 0;
};

} // namespace DeviceDriver
