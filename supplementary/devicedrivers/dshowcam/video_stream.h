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
    /// Stays unchanged until `requeueBuffer` returns its buffer to the device.
    struct Picture {
        const std::uint8_t* bytes;
        std::size_t size;
        /// Empty if the device doesn't report a plausible time.
        std::optional<Time> time;
        std::uint32_t buffer;
        /// Number of pictures lost since the previous undamaged picture.
        std::uint32_t lostBefore;
    };

    explicit VideoStream(const VideoNode& node);
    VideoStream(const VideoStream&) = delete;
    VideoStream& operator=(const VideoStream&) = delete;
    ~VideoStream();

    /// Can be polled. The file is readable if there is a picture or an error.
    int descriptor() const { return m_node.descriptor(); }

    /// Returns the oldest picture. Returns nothing if there is none by `end`, or if `wakeUp` ends the wait.
    /// Throws an exception if a transfer has failed. The next call then restarts the device, so older
    /// pictures must no longer be used.
    std::optional<Picture> next(Time end, const Common::WakeUpEvent& wakeUp);
    /// Returns the picture's buffer to the device. Thread-safe.
    void requeueBuffer(const Picture& picture);
    /// Discards all received pictures and restarts the device.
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
    /// Returns the number of pictures in the queue if all buffers are full, or 0 if the device still has a
    /// buffer to fill.
    std::size_t picturesInFullQueue() const;

    const VideoNode& m_node;
    std::vector<Buffer> m_buffers;
    /// Expected sequence number of the next picture, if none is lost.
    std::optional<std::uint32_t> m_nextSequence;
    /// The device must be restarted if no undamaged picture arrives by then.
    std::optional<Time> m_restartDeadline;
    /// Number of pictures still to be fetched that were in the queue when it was full. Only later pictures
    /// show that the device is still working.
    std::size_t m_olderPictures = 0;
    bool m_hasFailed = false;
};

} // namespace DirectShow
