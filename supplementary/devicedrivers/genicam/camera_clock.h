#pragma once

#include "common/system/timestamp.h"

#include <cstdint>
#include <optional>

class GenicamCamera;

/// Tells by the program's clock when a frame was taken that has the camera's own time. The camera's clock
/// goes a little faster or slower, by seconds a day: once a minute that is made up for.
class CameraClock {
public:
    CameraClock() = default;
    /// Both at the same moment; 0 ticks: not known yet, the first frame tells it.
    CameraClock(double ticksPerSecond, std::uint64_t cameraTicks, Common::Timestamp hostTime);
    /// Asks the camera for its time, where it tells that, and how fast it counts.
    explicit CameraClock(const GenicamCamera& camera);
    static double ticksPerSecondOf(const GenicamCamera& camera);

    /// `arrival` is the frame's when the camera gives no time, and the first one's when it gives only those
    /// of frames. No frame is dated before the one that came before it.
    Common::Timestamp timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival);

private:
    void followDrift(std::int64_t delay, Common::Timestamp arrival);

    double m_ticksPerSecond = 1e9;
    /// Both at the same moment; 0: not known yet.
    std::uint64_t m_cameraBase = 0;
    Common::Timestamp m_hostBase;
    Common::Timestamp m_last;

    // Between a frame's time and its arrival, in ticks of the program's clock

    /// In the first minute.
    std::optional<std::int64_t> m_usualDelay;
    /// In the present one.
    std::optional<std::int64_t> m_shortestDelay;
    Common::Timestamp m_minuteBegin;
};
