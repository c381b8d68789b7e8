#include "supplementary/devicedrivers/genicam/camera_clock.h"

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include <time.h>

using Common::Timestamp;

namespace {

constexpr std::int64_t second = Timestamp::ticksPerSecond, minute = 60 * second, millisecond = second / 1000;

} // namespace

CameraClock::CameraClock(const GenicamCamera& camera) : CameraClock() {
    GenApi::NodeMap& nodes = *camera.nodeMap();
    try {
        m_ticksPerSecond = ticksPerSecondOf(camera);
        const GenApi::CCommandPtr latch = nodes.GetNode("TimestampLatch");
        const GenApi::CIntegerPtr latched = nodes.GetNode("TimestampLatchValue");
        if (latch && latched) {
            camera.executeCommand(latch);
            const Timestamp now = Timestamp::now();
            compare(std::uint64_t(camera.getIntegerValue(latched)), now);
        }
    } catch (const std::exception&) {
        // Ignore the error. The clocks are compared when the first frame arrives.
    }
}

double CameraClock::ticksPerSecondOf(const GenicamCamera& camera) {
    // Cameras without this feature count nanoseconds.
    constexpr double nanoseconds = 1e9;
    const GenApi::CIntegerPtr frequency = camera.nodeMap()->GetNode("GevTimestampTickFrequency");
    const std::int64_t ticks = frequency ? frequency->GetValue() : 0;
    return ticks > 0 ? double(ticks) : nanoseconds;
}

Timestamp CameraClock::computersStart() {
    const auto compared = [] {
        // Use CLOCK_MONOTONIC_RAW, because the other clocks are corrected along with the computer's time.
        // This clock stops while the computer sleeps. Afterwards, it looks as if the camera's clock had been
        // set.
        timespec uptime{};
        clock_gettime(CLOCK_MONOTONIC_RAW, &uptime);
        constexpr std::int64_t nanosecondsPerTick = 1'000'000'000 / second;
        return Timestamp::now() - (uptime.tv_sec * second + uptime.tv_nsec / nanosecondsPerTick);
    };
    // The thread may be interrupted between reading the two clocks, which makes the result too late. So use
    // the earlier one of two results.
    return std::min(compared(), compared());
}

void CameraClock::compare(std::uint64_t cameraTicks, Timestamp hostTime, Timestamp computersStart) {
    CameraClock compared(m_ticksPerSecond);
    compared.m_last = m_last;
    compared.m_countsRight = m_countsRight;
    if (cameraTicks != 0) {
        compared.m_latest = {cameraTicks, compared.uptimeOf(hostTime, computersStart)};
        compared.m_base = compared.m_latest;
        compared.m_lastCorrection = compared.m_latest.uptime;
    }
    *this = compared;
}

Timestamp CameraClock::timeOf(std::uint64_t cameraTicks, Timestamp arrival, Timestamp computersStart) {
    if (cameraTicks == 0)
        return arrival;
    // Frames arrive in order, so this one can't have arrived before the latest one. The computer's clock must
    // have been set forward while this frame was waiting to be processed.
    if (arrival - computersStart < m_latest.uptime)
        computersStart = m_computersStart;
    const Moment arrived{cameraTicks, uptimeOf(arrival, computersStart)};
    checkRate(arrived);
    const auto taken = [&] { return m_base->uptime + between(m_base->cameraTicks, cameraTicks); };
    const auto wasSet = [&] {
        const Uptime delay = arrived.uptime - taken();
        return cameraTicks < m_latest.cameraTicks || delay < -second || delay > minute;
    };
    if (!m_base || wasSet())
        restart(arrived);
    else
        followDrift(arrived.uptime - taken(), arrived.uptime);
    // If a frame seems to have been taken after it arrived, correct the base. This isn't possible in the
    // first minute, when the usual delay isn't known yet.
    if (const Uptime early = taken() - arrived.uptime; m_usualDelay && !m_isUnsettled && early > 0) {
        m_base->uptime -= early;
        m_usualDelay = m_minDelay = 0;
    }
    m_latest = arrived;
    Timestamp time = m_countsRight.value_or(true) ? m_computersStart + taken() : arrival;
    // If the time goes back further than this, a clock was set.
    constexpr std::int64_t maxCorrection = second;
    if (time <= m_last && m_last - time < maxCorrection)
        time = m_last + 1;
    return m_last = time;
}

CameraClock::Uptime CameraClock::uptimeOf(Timestamp time, Timestamp computersStart) {
    // Ignore smaller differences, because two clocks are never read at exactly the same moment.
    constexpr std::int64_t sameStart = millisecond / 10;
    if (std::abs(computersStart - m_computersStart) > sameStart)
        m_computersStart = computersStart;
    return time - m_computersStart;
}

CameraClock::Uptime CameraClock::between(std::uint64_t cameraTicks, std::uint64_t later) const {
    return Uptime(double(std::int64_t(later - cameraTicks)) / m_ticksPerSecond * double(second));
}

void CameraClock::checkRate(const Moment& arrival) {
    constexpr Uptime longEnough = 2 * second;
    constexpr int tolerance = 10;
    if (!m_countedFrom)
        m_countedFrom = arrival;
    const Uptime passed = arrival.uptime - m_countedFrom->uptime;
    if (m_countsRight == true || passed < longEnough)
        return;
    const Uptime counted = between(m_countedFrom->cameraTicks, arrival.cameraTicks);
    // If the camera's clock was set during the measurement, the next measurement corrects the result.
    m_countsRight = std::abs(counted - passed) <= passed / tolerance;
    m_countedFrom = arrival;
}

void CameraClock::restart(const Moment& arrival) {
    m_usualDelay = m_usualDelay.value_or(m_minDelay.value_or(0));
    m_base = {arrival.cameraTicks, arrival.uptime - *m_usualDelay};
    m_minDelay = m_usualDelay;
    m_minuteBegin = m_lastCorrection = arrival.uptime;
    m_isUnsettled = true;
}

/// Corrects the drift between the clocks. Frames can be late for many reasons, but the shortest delay is
/// always the same. So a small change of it shows the drift.
void CameraClock::followDrift(Uptime delay, Uptime arrival) {
    const bool isAfterPause = arrival - m_latest.uptime >= minute;
    if (isAfterPause) {
        // Delays from before the pause say nothing about the clocks now.
        m_usualDelay = m_usualDelay.value_or(m_minDelay.value_or(0));
        m_minDelay.reset();
        m_isUnsettled = true;
    }
    if (!m_minDelay)
        m_minuteBegin = arrival;
    m_minDelay = std::min(delay, m_minDelay.value_or(delay));
    const bool isMinuteOver = arrival - m_minuteBegin >= minute;
    if (isAfterPause || isMinuteOver)
        correct(arrival);
    if (isMinuteOver) {
        m_minDelay.reset();
        m_isUnsettled = false;
    }
}

void CameraClock::correct(Uptime arrival) {
    constexpr double maxDrift = 0.0002;
    m_usualDelay = m_usualDelay.value_or(*m_minDelay);
    const auto passed = double(arrival - std::exchange(m_lastCorrection, arrival));
    const Uptime slack = (m_isUnsettled ? 100 : 10) * millisecond;
    Uptime change = *m_minDelay - *m_usualDelay;
    if (std::abs(change) <= Uptime(passed * maxDrift) + slack) {
        if (!m_isUnsettled)
            m_drift = double(change) / passed;
    } else {
        // This is too much for a drift, so the exposure time must have changed. Assume that the clocks drift
        // as before.
        change = Uptime(passed * m_drift);
        m_usualDelay = *m_minDelay - change;
    }
    m_base->uptime += change;
    m_minDelay = m_usualDelay;
}
