/*
 * Reads frames in background tasks and passes them to `m_show` on the main thread. `retrieve`
 * starts a read for each idle camera and only notes the time for a busy one. `showRead` collects
 * finished reads and starts the noted ones, and the timer repeats it until `m_readings` is empty.
 */
#include "application/cameras/frame_retriever.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "common/system/raise.h"
#include "common/system/run_in_background.h"

namespace Ostrel {

namespace {

/// How long `retrieve` waits for the frames. If the drive is fast enough, the pictures follow the time line
/// without delay.
constexpr std::chrono::milliseconds defaultTimeout(50);

// Looks up the camera before the task starts, so the task holds its own handle. A removed camera
// yields a null frame, which completes the reading like any other.
std::future<Common::FrameHandle> read(CameraKey key, Common::Timestamp time) {
    CameraHandle camera;
    try {
        camera = theApplication->cameraManager()->camera(key);
    } catch (...) {
        // The camera has been removed in the meantime.
    }
    return Common::runInBackground([camera, time]() -> Common::FrameHandle {
        try {
            return camera ? camera->readFrameAtTime(time, true) : nullptr;
        } catch (...) {
            Common::report(Common::Log::Warning,
                           "A frame could not be read: " + Common::currentExceptionText());
            return {};
        }
    });
}

} // namespace

FrameRetriever::FrameRetriever(Show show) : m_show(std::move(show)) {
    m_pollTimer.setInterval(10);
    // The timeout is zero, so polling never blocks the main thread.
    QObject::connect(&m_pollTimer, &QTimer::timeout, [this] { showRead({}); });
}

void FrameRetriever::retrieve(const std::set<CameraKey>& cameras, Common::Timestamp time) {
    // Unfinished reads mean that the drive is too slow to keep up. Waiting again would then block
    // the main thread at each move of the time line.
    const bool isLate = !m_readings.empty();
    for (const CameraKey camera : cameras)
        if (const auto late = m_readings.find(camera); late != m_readings.end())
            late->second.next = time;
        else
            m_readings[camera].frame = read(camera, time);
    showRead(isLate ? std::chrono::milliseconds() : defaultTimeout);
}

void FrameRetriever::showRead(std::chrono::milliseconds timeout) {
    // All cameras share one deadline: four slow ones delay the main thread by 50 ms together, not
    // by 200 ms.
    const auto end = std::chrono::steady_clock::now() + timeout;
    std::map<CameraKey, Common::FrameHandle> frames;
    for (auto reading = m_readings.begin(); reading != m_readings.end();) {
        auto& [camera, waiting] = *reading;
        if (waiting.frame.wait_until(end) != std::future_status::ready) {
            ++reading;
            continue;
        }
        frames[camera] = waiting.frame.get();
        // `get` has left the future without a result, so the entry must be replaced or erased
        // before the next wait.
        if (waiting.next)
            (reading++)->second = {read(camera, *waiting.next), {}};
        else
            reading = m_readings.erase(reading);
    }
    m_readings.empty() ? m_pollTimer.stop() : m_pollTimer.start();
    // Show the frames last, because `m_show` may call `retrieve`, which changes `m_readings`.
    for (const auto& [camera, frame] : frames)
        m_show(camera, frame);
}

} // namespace Ostrel
