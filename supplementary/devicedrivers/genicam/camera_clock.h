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
    /// Asks the camera for its time, where it tells that, and how fast it counts.
    explicit CameraClock(const GenicamCamera& camera);
    static double ticksPerSecondOf(const GenicamCamera& camera);

    /// The moment at which the computer was started, by its clock: another one once that is set or corrected,
    /// or the computer has slept.
    static Common::Timestamp computersStart();

    /// Before the frames: both clocks at the same moment.
    void compare(std::uint64_t cameraTicks, Common::Timestamp hostTime,
                 Common::Timestamp computersStart = CameraClock::computersStart());
    /// `arrival` is the frame's when the camera gives no time, or doesn't count as it says. No frame is dated
    /// before the one that came before it, but after a clock was set.
    Common::Timestamp timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival,
                             Common::Timestamp computersStart = CameraClock::computersStart());

private:
    /// Goes on whatever is set: ticks of a `Timestamp` since the computer's start.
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
    /// When the latest frame arrived, or the clocks were compared.
    Moment m_latest{};

    /// Whether the camera counts as it says, once that was seen over some time, which begins here.
    std::optional<bool> m_countsRight;
    std::optional<Moment> m_countedFrom;

    // Between a frame's time and its arrival

    std::optional<Uptime> m_usualDelay;
    /// In the present minute.
    std::optional<Uptime> m_minDelay;
    Uptime m_minuteBegin = 0, m_lastCorrection = 0;
    /// In the first minute after a pause, or after a clock was set.
    bool m_isUnsettled = false;
    /// How much faster the computer's clock has lately gone than the camera's.
    double m_drift = 0;
};
