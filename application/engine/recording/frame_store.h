#pragma once

#include "application/engine/cameras/recorded_camera.h"
#include "application/engine/hosting/camera_services.h"

#include <map>
#include <mutex>
#include <vector>

namespace Ostrel {

/// The frames of a recording that stays in memory. Each camera's frames are numbered from 0. Thread-safe,
/// because reviews and exports read them on their own threads.
class FrameStore {
public:
    void clear();
    /// Adds a frame. Frames must be added in the order in which they were recorded. The original frame is
    /// shared and keeps its number, so a copy that uses the same pixels is stored.
    void add(CameraKey camera, const Common::FrameHandle& frame);

    /// Returns the descriptions of all cameras that have frames, or null if there are none. `cameras`
    /// contains what is already known about them.
    Lumetra::ExportFilter::CameraDataList cameraData(const CameraDescriptions& cameras) const;
    // See the functions of `Record`.
    Common::FrameHandle frame(CameraKey camera, std::uint64_t number);
    bool frameTime(CameraKey camera, std::uint64_t number, Common::Timestamp* time);
    bool frameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* number,
                           Common::Timestamp* frameTime);

private:
    struct Stream {
        std::vector<Common::FrameHandle> frames;
        /// Indices of the frames where the times start again because the clock was set back. The first one is
        /// 0. Between these frames, the times never decrease.
        std::vector<std::size_t> stretches{0};
        /// Number of the frame that was last read or found.
        std::uint64_t position = 0;
    };

    mutable std::mutex m_mutex;
    /// Contains only cameras that have at least one frame.
    std::map<CameraKey, Stream> m_streams;
};

} // namespace Ostrel
