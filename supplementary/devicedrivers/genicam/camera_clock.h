#pragma once

#include "common/system/timestamp.h"

#include <cstdint>
#include <optional>

class GenicamCamera;

/// Converts the camera's timestamp of a frame to the program's time. The two clocks drift apart by seconds a
/// day, which this class corrects. In addition, either clock may be set at any time, and the delay between a
/// frame's timestamp and its arrival changes with the exposure time. camera_clock_test.cpp has a table of
/// such situations.
class CameraClock {
public:
    explicit CameraClock(double ticksPerSecond = 1e9) : m_ticksPerSecond(ticksPerSecond) {}
    /// Reads from the camera how fast its clock counts and, if the camera supports this, its current time.
    explicit CameraClock(const GenicamCamera& camera);
    static double ticksPerSecondOf(const GenicamCamera& camera);

    /// Returns the time at which the computer was started, according to its clock. The result changes when
    /// that clock is set or corrected, and after the computer has slept.
    static Common::Timestamp computersStart();

    /// Starts over with the times that both clocks show at the same moment. Call this before the first frame.
    /// `cameraTicks` is 0 if the camera's time is unknown.
    void compare(std::uint64_t cameraTicks, Common::Timestamp hostTime,
                 Common::Timestamp computersStart = CameraClock::computersStart());
    /// Returns the time of a frame. This is `arrival` if the camera doesn't provide a timestamp, or if its
    /// clock doesn't count as fast as the camera says. Each frame is later than the previous one, unless a
    /// clock has been set.
    Common::Timestamp timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival,
                             Common::Timestamp computersStart = CameraClock::computersStart());

private:
    /// Time since the computer was started, in ticks of a `Timestamp`. Setting the computer's clock doesn't
    /// change it.
    using Uptime = std::int64_t;
    struct Moment {
        std::uint64_t cameraTicks;
        Uptime uptime;
    };

    Uptime uptimeOf(Common::Timestamp time, Common::Timestamp computersStart);
    Uptime between(std::uint64_t cameraTicks, std::uint64_t later) const;
    void checkRate(const Moment& arrival);
    void restart(const Moment& arrival);
    void followDrift(Uptime delay, Uptime arrival);
    void correct(Uptime arrival);

    double m_ticksPerSecond;
    Common::Timestamp m_computersStart;
    Common::Timestamp m_last;

    std::optional<Moment> m_base;
    /// The arrival of the latest frame. Before the first frame, the moment at which the clocks were compared.
    Moment m_latest{};

    /// True if the camera's clock counts as fast as the camera says. Empty until this has been measured.
    std::optional<bool> m_countsRight;
    /// The beginning of the measurement for `m_countsRight`.
    std::optional<Moment> m_countedFrom;

    // The delay between a frame's time and its arrival

    std::optional<Uptime> m_usualDelay;
    /// The shortest delay in the current minute.
    std::optional<Uptime> m_minDelay;
    Uptime m_minuteBegin = 0, m_lastCorrection = 0;
    /// True in the first minute after a pause, or after a clock was set.
    bool m_isUnsettled = false;
    /// How much faster the computer's clock has recently been than the camera's, as a fraction of the elapsed
    /// time.
    double m_drift = 0;
};
