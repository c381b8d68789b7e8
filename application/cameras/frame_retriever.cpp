#include "application/cameras/frame_retriever.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "common/system/raise.h"

#include <thread>
#include <vector>

namespace Ostrel {

namespace {

Common::FrameHandle readFrame(CameraKey camera, Common::Timestamp time) try {
    return theApplication->cameraManager()->camera(camera)->readFrameAtTime(time, true);
} catch (...) {
    Common::report(Common::Log::Warning, "A frame could not be read: " + Common::currentExceptionText());
    return {};
}

} // namespace

std::map<CameraKey, Common::FrameHandle> retrieveFrames(const std::set<CameraKey>& cameras,
                                                        Common::Timestamp time) {
    std::map<CameraKey, Common::FrameHandle> frames;
    for (const CameraKey camera : cameras)
        frames[camera];
    std::vector<std::jthread> readers;
    for (auto& [camera, frame] : frames)
        readers.emplace_back([key = camera, &frame = frame, time] { frame = readFrame(key, time); });
    // Waits for all.
    readers.clear();
    return frames;
}

} // namespace Ostrel
