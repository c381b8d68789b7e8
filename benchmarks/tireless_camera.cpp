/*
 * A camera driver that serves prepared images from the global `tirelessCameras`, which must be
 * filled in before a camera is opened. `sdOpen` makes a `Camera`, and the other calls get its
 * pointer back until `sdClose` deletes it. `sdRecordFrameEx` can block while it waits for the next
 * frame or for the end; `sdNotify` wakes it from another thread.
 */
#include "benchmarks/tireless_cameras.h"
#include "interfaces/device_data_type.h"
#include "interfaces/device_driver.h"

#include <QtGlobal>

#include <algorithm>
#include <condition_variable>
#include <mutex>

using namespace DeviceDriver;

namespace {

using Clock = std::chrono::steady_clock;

struct Camera {
    std::uint64_t next = 0;
    Clock::time_point due;
    std::mutex mutex;
    std::condition_variable changed;
    bool isStopped = false;

    Common::FrameHandle nextFrame() {
        const TirelessCameras& all = tirelessCameras;
        std::unique_lock lock(mutex);
        // After the last frame the request waits for a stop, so that the host ends the recording.
        // With 250 frames, numbers 0 to 249 are delivered, and the next request counts the camera
        // as finished.
        if (next == all.frames) {
            ++tirelessCameras.finished;
            changed.wait(lock, [this] { return isStopped; });
            return {};
        }
        // Keeps the pace without a growing backlog. With an interval of 30 ms and a last frame due
        // at 1000, the next is due at 1030. If it is already 1200, `due` becomes 1170, so this
        // frame comes at once and the next one at 1200.
        due = std::max(due + all.interval, Clock::now() - all.interval);
        if (all.interval.count() > 0 && changed.wait_until(lock, due, [this] { return isStopped; }))
            return {};
        const Common::Timestamp time(std::int64_t(Common::Timestamp::unixEpoch + next));
        const Common::BufferHandle& image = all.images[next % all.images.size()];
        return Common::Frame::create(all.dataType, image, time, next++);
    }
};

} // namespace

extern "C" {

Q_DECL_EXPORT void qvGetFilterType(char16_t* type) {
    std::copy_n(filterType, std::size(filterType), type);
}
Q_DECL_EXPORT void qvGetFilterLabel(char16_t*) {}
Q_DECL_EXPORT void* sdOpen(HostHandle, int, StreamingDeviceInfo* info, const void*, void*, HostCallback, int*,
                           const char16_t*, char16_t*, char16_t*, char16_t*) {
    fillDeviceInfo(tirelessCameras.dataType, info, nullptr, {}, nullptr, nullptr, true);
    return new Camera;
}
Q_DECL_EXPORT int sdClose(void* driver) {
    delete static_cast<Camera*>(driver);
    return 1;
}
Q_DECL_EXPORT int sdPrepareRecordEx(void* driver, Common::DataTypeHandle, int, int) {
    Camera& camera = *static_cast<Camera*>(driver);
    const std::lock_guard lock(camera.mutex);
    // Only the flag is reset: the numbering goes on after the last delivered frame.
    camera.isStopped = false;
    return 1;
}
Q_DECL_EXPORT int sdRecordFrameEx(void* driver, Common::FrameHandle* frame, int* hasTimestamp, int) {
    *frame = static_cast<Camera*>(driver)->nextFrame();
    *hasTimestamp = 1;
    return *frame ? 1 : stopped;
}
Q_DECL_EXPORT int sdNotify(void* driver, int code, Argument, Argument, Argument, Argument, Argument, Argument,
                           Argument, Argument) {
    Camera& camera = *static_cast<Camera*>(driver);
    if (code == Stop) {
        // The mutex keeps the change from falling between a waiter's check and its sleep, where
        // the wake-up would be lost.
        const std::lock_guard lock(camera.mutex);
        camera.isStopped = true;
        camera.changed.notify_all();
    }
    return 0;
}

} // extern "C"
