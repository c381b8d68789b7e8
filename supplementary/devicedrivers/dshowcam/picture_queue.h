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
        /// Null when it is damaged. It holds until `releasePicture`.
        const AVFrame* picture;
        std::optional<VideoStream::Time> time;
        /// How many before it the device has sent in vain.
        std::uint32_t lostBefore;
    };

    PictureQueue(VideoStream& stream, const v4l2_pix_format& source, const FrameFormat& format);

    /// The oldest one; empty after the time, or when the wait was ended.
    std::optional<Item> next(VideoStream::Time end, const Common::WakeUpEvent& wakeUp);
    /// The latest one, before the next is asked for.
    void releasePicture();
    /// Forgets what has come, and begins anew.
    void restart();

private:
    struct Job {
        Job(const v4l2_pix_format& source, const FrameFormat& format) : reader(source, format) {}

        PictureReader reader;
        VideoStream::Picture source{};
        const AVFrame* picture = nullptr;
        std::atomic<bool> isRead = false;
        /// Last, as the end of its thread is waited for.
        std::future<void> work;
    };

    Job& jobAt(std::size_t index) { return m_jobs[(m_first + index) % m_jobs.size()]; }
    /// False when the device has failed. Throws that when all that came before has been taken.
    bool fillQueue(VideoStream::Time end, const Common::WakeUpEvent& wakeUp);
    void startJob(Job& job, const VideoStream::Picture& source);

    VideoStream& m_stream;
    /// Set when a job has ended.
    Common::WakeUpEvent m_wakeUp;
    const bool m_isCompressed;
    /// A ring: `m_count` are taken, from `m_first` on.
    std::deque<Job> m_jobs;
    std::size_t m_first = 0;
    std::size_t m_count = 0;
    /// What the device has failed with behind them.
    std::exception_ptr m_failure;
};

} // namespace DirectShow
