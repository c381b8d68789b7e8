#pragma once

#include "supplementary/devicedrivers/dshowcam/picture_reader.h"
#include "supplementary/devicedrivers/dshowcam/video_stream.h"

#include <atomic>
#include <deque>
#include <exception>
#include <future>

namespace DirectShow {

/// Returns the pictures of a streaming device one after the other. Compressed pictures are decoded on several
/// threads in turn, which is possible because each can be decoded without the others. Use this class on one
/// thread at a time.
class PictureQueue {
public:
    struct Item {
        /// Null if the picture is damaged. Valid until `releasePicture` is called.
        const AVFrame* picture;
        std::optional<VideoStream::Time> time;
        /// Number of pictures lost between the previous picture and this one.
        std::uint32_t lostBefore;
    };

    PictureQueue(VideoStream& stream, const v4l2_pix_format& source, const FrameFormat& format);

    /// Returns the oldest picture. Returns nothing if there is none by `end`, or if `wakeUp` ends the wait.
    std::optional<Item> next(VideoStream::Time end, const Common::WakeUpEvent& wakeUp);
    /// Releases the picture returned last. Must be called before the next call to `next`.
    void releasePicture();
    /// Discards all received pictures and restarts the device.
    void restart();

private:
    struct Job {
        Job(const v4l2_pix_format& source, const FrameFormat& format) : reader(source, format) {}

        PictureReader reader;
        VideoStream::Picture source{};
        const AVFrame* picture = nullptr;
        std::atomic<bool> isRead = false;
        /// Must be the last member, because its destructor waits for the thread that uses the others.
        std::future<void> work;
    };

    Job& jobAt(std::size_t index) { return m_jobs[(m_first + index) % m_jobs.size()]; }
    /// Returns false if the device has failed. The error is thrown once all earlier pictures have been
    /// returned.
    bool fillQueue(VideoStream::Time end, const Common::WakeUpEvent& wakeUp);
    void startJob(Job& job, const VideoStream::Picture& source);

    VideoStream& m_stream;
    /// Set when a job is finished.
    Common::WakeUpEvent m_wakeUp;
    const bool m_isCompressed;
    /// A ring buffer. `m_count` jobs are in use, starting with `m_first`.
    std::deque<Job> m_jobs;
    std::size_t m_first = 0;
    std::size_t m_count = 0;
    /// The device's error, which is thrown after the pictures received before it.
    std::exception_ptr m_failure;
};

} // namespace DirectShow
