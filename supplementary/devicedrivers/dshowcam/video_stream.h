#pragma once

#include "common/system/wake_up_event.h"
#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include <linux/videodev2.h>

namespace DirectShow {

/// A streaming device with its own queue of buffers. The device fills one buffer after the other, whether or
/// not the pictures are fetched. If no pictures arrive after a fault, the device is restarted. Errors are
/// thrown as a `Problem`.
class VideoStream {
public:
    using Time = std::chrono::steady_clock::time_point;
    /// Stays as it is until it is given back.
    struct Picture {
        const std::uint8_t* bytes;
        std::size_t size;
        /// None when the device doesn't tell a sound one.
        std::optional<Time> time;
        std::uint32_t buffer;
        /// How many the device has sent in vain since the latest sound one.
        std::uint32_t lostBefore;
    };

    explicit VideoStream(const VideoNode& node);
    VideoStream(const VideoStream&) = delete;
    VideoStream& operator=(const VideoStream&) = delete;
    ~VideoStream();

    /// Readable when there is a picture, or an error.
    int descriptor() const { return m_node.descriptor(); }

    /// The oldest one; empty after the time, or when the wait was ended. Throws when a transfer has
    /// failed. The next call starts the device anew: nobody may read older pictures by then.
    std::optional<Picture> next(Time end, const Common::WakeUpEvent& wakeUp);
    /// From any thread.
    void requeueBuffer(const Picture& picture);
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
    /// 0 while the device has a buffer to fill.
    std::size_t picturesInFullQueue() const;

    const VideoNode& m_node;
    std::vector<Buffer> m_buffers;
    /// Of the next picture, if none is lost.
    std::optional<std::uint32_t> m_nextSequence;
    /// Without a sound picture until then, the device has to be started anew.
    std::optional<Time> m_restartDeadline;
    /// How many still come that the latest full queue had: what follows shows that the device goes on.
    std::size_t m_olderPictures = 0;
    bool m_hasFailed = false;
};

} // namespace DirectShow
