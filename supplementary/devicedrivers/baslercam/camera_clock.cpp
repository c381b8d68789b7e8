/*
 * Converts a camera's tick counts to the program's time by their distance from one moment known on
 * both clocks. The constructor tries to get that moment by latching the camera's clock; otherwise
 * timeOf uses the first frame with a time and its arrival.
 */
#include "supplementary/devicedrivers/baslercam/camera_clock.h"

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

CameraClock::CameraClock(const GenicamCamera& camera) {
    GenApi::NodeMap& nodes = *camera.nodeMap();
    try {
        // Cameras that don't say it count nanoseconds.
        const GenApi::CIntegerPtr frequency = nodes.GetNode("GevTimestampTickFrequency");
        if (const std::int64_t ticks = frequency ? camera.getIntegerValue(frequency) : 0; ticks > 0)
            m_ticksPerSecond = double(ticks);
        const GenApi::CCommandPtr latch = nodes.GetNode("TimestampLatch");
        const GenApi::CIntegerPtr latched = nodes.GetNode("TimestampLatchValue");
        if (latch && latched) {
            camera.executeCommand(latch);
            m_hostBase = Common::Timestamp::now();
            // Set last: if reading fails, it stays 0 and timeOf replaces both bases.
            m_cameraBase = std::uint64_t(camera.getIntegerValue(latched));
        }
    } catch (const std::exception&) {
        // The first frame tells it.
    }
}

Common::Timestamp CameraClock::timeOf(std::uint64_t cameraTicks, Common::Timestamp arrival) {
    if (cameraTicks == 0)
        return arrival;
    if (m_cameraBase == 0) {
        m_cameraBase = cameraTicks;
        m_hostBase = arrival;
    }
    // The signed difference allows frames from before the base. At 1e9 ticks per second, 250000000
    // ticks after the base are 0.25 s.
    const double seconds = double(std::int64_t(cameraTicks - m_cameraBase)) / m_ticksPerSecond;
    return Common::Timestamp(m_hostBase.ticks() +
                             std::int64_t(seconds * double(Common::Timestamp::ticksPerSecond)));
}
