#pragma once

#include "application/engine/cameras/recorded_camera.h"
#include "application/engine/hosting/camera_services.h"

#include <map>
#include <mutex>
#include <vector>

namespace Ostrel {

/// The frames of a recording that stays in memory, each camera's numbered from 0, for the threads
/// that review or export it.
class FrameStore {
public:
    void clear();
    /// In the order in which they were recorded. The frame itself is shared and keeps its number.
    void add(CameraKey camera, const Common::FrameHandle& frame);

    /// The cameras with what is known of them; those without frames are left out. Empty when all are.
    Lumetra::ExportFilter::CameraDataList cameraData(const CameraDescriptions& cameras) const;
    // As in `Record`.
    Common::FrameHandle frame(CameraKey camera, std::uint64_t number);
    bool frameTime(CameraKey camera, std::uint64_t number, Common::Timestamp* time);
    bool frameNumberAtTime(CameraKey camera, Common::Timestamp time, std::uint64_t* number,
                           Common::Timestamp* frameTime);

private:
    struct Stream {
        std::vector<Common::FrameHandle> frames;
        /// Where times begin anew, as the clock was set back. Between these places they rise.
        std::vector<std::size_t> stretches{0};
        /// The frame read or found last.
        std::uint64_t position = 0;
    };

    mutable std::mutex m_mutex;
    /// Each has a frame.
    std::map<CameraKey, Stream> m_streams;
};

} // namespace Ostrel
