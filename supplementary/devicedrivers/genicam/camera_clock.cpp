#include "supplementary/devicedrivers/genicam/camera_clock.h"

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

#include <algorithm>

CameraClock::CameraClock(double ticksPerSecond, std::uint64_t cameraTicks, Common::Timestamp hostTime)
    : m_ticksPerSecond(ticksPerSecond), m_cameraBase(cameraTicks), m_hostBase(hostTime) {}

CameraClock::CameraClock(const GenicamCamera& camera) {
    GenApi::NodeMap& nodes = *camera.nodeMap();
    try {
        m_ticksPerSecond = ticksPerSecondOf(camera);
        const GenApi::CCommandPtr latch = nodes.GetNode("TimestampLatch");
        const GenApi::CIntegerPtr latched = nodes.GetNode("TimestampLatchValue");
        if (latch && latched) {
            camera.executeCommand(latch);
            m_hostBase = Common::Timestamp::now();
            m_cameraBase = std::uint64_t(camera.getIntegerValue(latched));
        }
    } catch (const std::exception&) {
        // The first frame tells it.
    }
}

double CameraClock::ticksPerSecondOf(const GenicamCamera& camera) {
    // Cameras that don't say it count nanoseconds.
    constexpr double nanoseconds = 1e9;
    const GenApi::CIntegerPtr frequency = camera.nodeMap()->GetNode("GevTimestampTickFrequency");
    const std::int64_t ticks = frequency ? frequency->GetValue() : 0;
    return ticks > 0 ? double(ticks) : nanoseconds;
}

Common::Timestamp CameraClock::timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival) {
    if (cameraTicks == 0)
        return arrival;
    if (m_cameraBase == 0) {
        m_cameraBase = cameraTicks;
        m_hostBase = arrival;
    }
    const double seconds = double(std::int64_t(cameraTicks - m_cameraBase)) / m_ticksPerSecond;
    Common::Timestamp time(m_hostBase.ticks() +
                           std::int64_t(seconds * double(Common::Timestamp::ticksPerSecond)));
    followDrift(arrival.ticks() - time.ticks(), arrival);
    // What is more was set by somebody.
    constexpr std::int64_t largestCorrection = Common::Timestamp::ticksPerSecond;
    if (time < m_last && m_last.ticks() - time.ticks() < largestCorrection)
        time = m_last;
    return m_last = time;
}

/// Frames are late for many reasons, but the quickest ones always take the same time.
void CameraClock::followDrift(std::int64_t delay, Common::Timestamp arrival) {
    constexpr std::int64_t minute = 60 * Common::Timestamp::ticksPerSecond;
    if (!m_shortestDelay)
        m_minuteBegin = arrival;
    m_shortestDelay = std::min(delay, m_shortestDelay.value_or(delay));
    if (arrival.ticks() - m_minuteBegin.ticks() < minute)
        return;
    if (!m_usualDelay)
        m_usualDelay = m_shortestDelay;
    m_hostBase = Common::Timestamp(m_hostBase.ticks() + *m_shortestDelay - *m_usualDelay);
    m_shortestDelay.reset();
}
