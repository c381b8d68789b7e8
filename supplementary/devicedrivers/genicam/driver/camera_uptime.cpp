#include "supplementary/devicedrivers/genicam/driver/camera_uptime.h"

#include "supplementary/devicedrivers/genicam/camera_clock.h"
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
        if (const std::int64_t ticks = value->GetValue(); ticks > 0)
            return std::chrono::duration<double>(double(ticks) / CameraClock::ticksPerSecondOf(camera));
    }
    return {};
}
