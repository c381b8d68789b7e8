#pragma once

#include "common/data/frame.h"

namespace DeviceDriver {

/// For a camera that makes its frames itself, which spares the host a copy of each. A new
/// `Common::Buffer` for each frame costs nothing: its storage is recycled.
class FrameProducer {
public:
    virtual ~FrameProducer() noexcept(false);

    /// Throws when there won't be frames of this type.
    virtual void prepareRecord(const Common::DataTypeHandle& dataType, bool liveOnly) = 0;
    /// Waits for the next frame, which the host stamps when it has no time; empty when none came,
    /// and as soon as the camera is stopped.
    virtual Common::FrameHandle recordFrame(bool liveOnly) = 0;
};

} // namespace DeviceDriver
