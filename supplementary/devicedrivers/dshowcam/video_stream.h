#pragma once

#include "common/system/wake_up.h"
#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include <linux/videodev2.h>

namespace DirectShow {

/// A running device with its queue: it fills one buffer after the other, whether or not anybody
/// fetches them. Errors are thrown as a `Problem`.
class VideoStream {
public:
    using Time = std::chrono::steady_clock::time_point;
    /// Stays as it is until it is given back.
    struct Picture {
        const std::uint8_t* bytes;
        std::size_t size;
        /// None when the device doesn't tell by which clock.
        std::optional<Time> time;
        std::uint32_t buffer;
    };

    explicit VideoStream(const VideoNode& node);
    VideoStream(const VideoStream&) = delete;
    VideoStream& operator=(const VideoStream&) = delete;
    ~VideoStream();

    /// The oldest one; empty after the time, or when the wait was ended.
    std::optional<Picture> next(Time end, const Common::WakeUp& wakeUp);
    void giveBack(const Picture& picture);
    /// Forgets what has come, and begins anew.
    void restart();

private:
    struct Buffer {
        void* bytes;
        std::size_t size;
    };

    void prepare();
    void start();
    void release();
    std::optional<Picture> fetch();

    const VideoNode& m_node;
    std::vector<Buffer> m_buffers;
};

} // namespace DirectShow
