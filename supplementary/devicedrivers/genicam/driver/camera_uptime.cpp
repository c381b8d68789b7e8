#include "supplementary/devicedrivers/genicam/driver/camera_uptime.h"

#include "supplementary/devicedrivers/genicam/genicam_camera.h"

std::optional<std::chrono::duration<double>> cameraUptime(const GenicamCamera& camera) {
    struct Clock {
        const char *latch, *value;
    };
    constexpr Clock clocks[] = {{"TimestampLatch", "TimestampLatchValue"},
                                {"GevTimestampControlLatch", "GevTimestampValue"}};
    GenApi::NodeMap& nodes = *camera.nodeMap();
    for (const Clock& clock : clocks) {
        const GenApi::CCommandPtr latch = nodes.GetNode(clock.latch);
        const GenApi::CIntegerPtr value = nodes.GetNode(clock.value);
        if (!latch || !value)
            continue;
        latch->Execute();
        // Cameras that don't say it count nanoseconds.
        const GenApi::CIntegerPtr frequency = nodes.GetNode("GevTimestampTickFrequency");
        const double ticksPerSecond = frequency ? double(frequency->GetValue()) : 1e9;
        if (const std::int64_t ticks = value->GetValue(); ticks > 0 && ticksPerSecond > 0)
            return std::chrono::duration<double>(double(ticks) / ticksPerSecond);
    }
    return {};
}
