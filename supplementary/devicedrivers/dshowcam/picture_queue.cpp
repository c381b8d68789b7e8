#include "supplementary/devicedrivers/dshowcam/picture_queue.h"

#include <utility>

namespace DirectShow {

namespace {

/// Number of pictures decoded at the same time. This leaves the device as many buffers to fill in the
/// meantime.
constexpr std::size_t decodedAtOnce = 4;

} // namespace

PictureQueue::PictureQueue(VideoStream& stream, const v4l2_pix_format& source, const FrameFormat& format)
    : m_stream(stream), m_isCompressed(sourcePixels(source.pixelformat)->isCompressed()) {
    for (std::size_t i = 0; i < (m_isCompressed ? decodedAtOnce : 1); ++i)
        m_jobs.emplace_back(source, format);
}

std::optional<PictureQueue::Item> PictureQueue::next(VideoStream::Time end,
                                                     const Common::WakeUpEvent& wakeUp) {
    for (;;) {
        const bool canWait = fillQueue(end, wakeUp) && m_count < m_jobs.size();
        if (m_count == 0)
            return {};
        if (Job& oldest = jobAt(0); oldest.isRead || !canWait) {
            oldest.work.get();
            m_first = (m_first + 1) % m_jobs.size();
            --m_count;
            return Item{oldest.picture, oldest.source.time, oldest.source.lostBefore};
        }
        // Wait for new pictures, too, because they may arrive before the oldest one is decoded.
        m_wakeUp.waitUntilReadable(m_stream.descriptor(), std::chrono::seconds(1));
        m_wakeUp.reset();
    }
}

bool PictureQueue::fillQueue(VideoStream::Time end, const Common::WakeUpEvent& wakeUp) {
    try {
        while (!m_failure && m_count < m_jobs.size()) {
            const auto source = m_stream.next(m_count == 0 ? end : VideoStream::Time(), wakeUp);
            if (!source)
                break;
            startJob(jobAt(m_count), *source);
            ++m_count;
        }
    } catch (...) {
        m_failure = std::current_exception();
    }
    if (m_failure && m_count == 0)
        std::rethrow_exception(std::exchange(m_failure, {}));
    return !m_failure;
}

void PictureQueue::startJob(Job& job, const VideoStream::Picture& source) {
    job.source = source;
    job.isRead = false;
    const auto read = [this, &job] {
        job.picture = job.reader.read(job.source.bytes, job.source.size);
        if (m_isCompressed)
            m_stream.requeueBuffer(job.source);
        job.isRead = true;
        m_wakeUp.set();
    };
    job.work = std::async(m_isCompressed ? std::launch::async : std::launch::deferred, read);
}

void PictureQueue::releasePicture() {
    if (!m_isCompressed)
        m_stream.requeueBuffer(m_jobs.front().source);
}

void PictureQueue::restart() {
    for (; m_count > 0; --m_count)
        jobAt(m_count - 1).work.wait();
    m_failure = {};
    m_stream.restart();
}

} // namespace DirectShow
