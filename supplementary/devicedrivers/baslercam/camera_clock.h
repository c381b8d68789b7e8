#pragma once

#include "common/system/timestamp.h"

#include <cstdint>

class GenicamCamera;

/// Tells by the program's clock when a frame was taken that has the camera's own time.
class CameraClock {
public:
    CameraClock() = default;
    /// Asks the camera for its time, where it tells that, and how fast it counts.
    explicit CameraClock(const GenicamCamera& camera);

    /// `arrival` is the frame's when the camera gives no time, and the first one's when it gives only those
    /// of frames.
    Common::Timestamp timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival);

private:
    double m_ticksPerSecond = 1e9;
    /// Both at the same moment; 0: not known yet.
    std::uint64_t m_cameraBase = 0;
    Common::Timestamp m_hostBase;
};
