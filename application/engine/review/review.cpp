#include "application/engine/review/review.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <condition_variable>

namespace Ostrel {

namespace {

void pauseUntil(ReviewManager::Clock::time_point time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_until(lock, stop, time, [] { return false; });
}

/// Returns by how much the clock was set back between two frames.
std::int64_t setBack(Common::Timestamp time, Common::Timestamp next) {
    return next != Common::Timestamp() && next < time ? time - next : 0;
}

Common::Timestamp beginOfRecording(const std::map<CameraKey, CameraHandle>& cameras) {
    Common::OptTimestamp begin;
    for (const auto& [key, camera] : cameras)
        if (Common::Timestamp time; camera->frameTime(0, &time))
            begin = std::min(begin.value_or(time), time);
    return begin.value_or(Common::Timestamp());
}

} // namespace

Review::Review(const boost::shared_ptr<ReviewManager>& clock, const CameraHandle& camera,
               const Lumetra::ExportFilter::CameraDataHandle& stream)
    : m_clock(clock), m_camera(camera), m_frameCount(stream->frameCount), m_firstTime(stream->firstTime) {
    connect(
        this, &Review::sigEnded, this, [this] { emit sigFinished(m_camera->key()); }, Qt::QueuedConnection);
    const auto cameras = theApplication->cameraManager()->cameras(true);
    m_thread = std::jthread([this, cameras](const std::stop_token& stop) {
        m_begin = beginOfRecording(cameras);
        run(stop);
    });
}

Review::~Review() {
    requestStop();
    m_thread.join();
}

void Review::requestStop() {
    if (std::exchange(m_isStopRequested, true))
        return;
    m_thread.request_stop();
    m_receivers.close();
    m_receivers.removeAll();
    m_clock->removeCamera(m_camera->key());
}

void Review::addFrameListener(NotifyCameraFrame* receiver) {
    const bool isFirst = m_receivers.isEmpty();
    m_receivers.add(receiver);
    if (isFirst)
        m_clock->addCamera(m_camera->key());
}

void Review::removeFrameListener(NotifyCameraFrame* receiver) {
    if (m_receivers.isEmpty())
        return;
    m_receivers.remove(receiver);
    if (m_receivers.isEmpty())
        m_clock->removeCamera(m_camera->key());
}

void Review::run(const std::stop_token& stop) {
    const CameraKey camera = m_camera->key();
    try {
        while (const std::optional<ReviewManager::Turn> turn = m_clock->waitForTurn(camera, stop))
            if (!play(*turn, stop) && !m_clock->cameraReachedEnd(camera))
                break;
    } catch (...) {
        showMessage(Common::Log::Error,
                    m_camera->name().toStdString() + ": Failed to retrieve a frame during review.");
        m_clock->cameraReachedEnd(camera);
    }
    if (m_damaged.size() > 1)
        showMessage(Common::Log::Error, Common::text(m_camera->name().toStdString(), ": ", m_damaged.size(),
                                                     " frames can't be read. They were left out."));
    if (!stop.stop_requested())
        emit sigEnded({});
}

/// Shows the frame that is due. Returns false if it is the last one or if there is none.
bool Review::play(const ReviewManager::Turn& turn, const std::stop_token& stop) {
    const std::uint64_t number = frameNumber(turn);
    const Common::Timestamp end = m_clock->span().stop;
    if (number >= m_frameCount || timeOf(number) > end)
        return false;
    if (const Common::FrameHandle frame = takeFrame(number)) {
        if (m_shownAt)
            pauseUntil(*m_shownAt + turn.interval, stop);
        m_shownAt = Clock::now();
        m_receivers.deliver(boost::make_shared<CameraFrame>(CameraFrame::Review, frame, m_camera->key()),
                            true);
    }
    m_next = number + 1;
    const Common::Timestamp time = timeOf(number);
    const Common::Timestamp next = m_next < m_frameCount ? timeOf(m_next) : end + 1;
    const ReviewManager::Moment shown{time, time + m_delay};
    m_delay += setBack(time, next);
    m_clock->frameDelivered(m_camera->key(), shown, next == Common::Timestamp() ? next : next + m_delay);
    if (next > end)
        return false;
    readAhead();
    return true;
}

std::uint64_t Review::frameNumber(const ReviewManager::Turn& turn) {
    using Turn = ReviewManager::Turn;
    if (turn.kind == Turn::Next)
        return turn.time == Common::Timestamp() ? m_next : lastInTurn(turn.time);
    m_delay = 0;
    if (turn.time <= m_firstTime && m_begin > m_firstTime) {
        m_delay = m_firstTime - m_begin;
        return 0;
    }
    const std::uint64_t number = frameAt(turn.time);
    const Common::Timestamp start = m_clock->span().start;
    return turn.kind == Turn::From && timeOf(number) < start ? firstFrameFrom(start) : number;
}

/// Returns the last frame that is due by `turn`, searching forward from the next frame. Looking it up by time
/// wouldn't work, because two frames can have the same time.
std::uint64_t Review::lastInTurn(Common::Timestamp turn) {
    const Common::Timestamp end = m_clock->span().stop;
    std::uint64_t number = m_next;
    for (Common::Timestamp time = timeOf(number); number + 1 < m_frameCount; ++number) {
        const Common::Timestamp next = timeOf(number + 1);
        const std::int64_t delay = m_delay + setBack(time, next);
        if (next == Common::Timestamp() || next > end || next + delay > turn)
            break;
        time = next;
        m_delay = delay;
    }
    return number;
}

/// Returns the frame that belongs to this time in the recording.
std::uint64_t Review::frameAt(Common::Timestamp time) const {
    std::uint64_t number = 0;
    return m_camera->frameNumberAtTime(time, &number, nullptr) ? number : 0;
}

/// Returns the first frame at or after `time`, or the last frame if there is none.
std::uint64_t Review::firstFrameFrom(Common::Timestamp time) const {
    std::uint64_t number = frameAt(time);
    while (timeOf(number) < time && number + 1 < m_frameCount)
        ++number;
    return number;
}

/// Returns 0 if the frame has no time or can't be read.
Common::Timestamp Review::timeOf(std::uint64_t number) const {
    Common::Timestamp time;
    return m_camera->frameTime(number, &time) ? time : Common::Timestamp();
}

/// Returns null if the frame can't be read. The review then continues, because the other frames may be
/// undamaged.
Common::FrameHandle Review::takeFrame(std::uint64_t number) {
    Common::FrameHandle frame = std::exchange(m_nextFrame, nullptr);
    try {
        if (!frame || number != m_next)
            frame = m_camera->readFrame(number, true);
    } catch (...) {
        frame.reset();
    }
    if (!frame && m_damaged.insert(number).second && m_damaged.size() == 1)
        showMessage(Common::Log::Error,
                    m_camera->name().toStdString() + ": Failed to retrieve a frame during review.");
    return frame;
}

void Review::readAhead() {
    try {
        m_nextFrame = m_camera->readFrame(m_next, true);
    } catch (...) {
        // The frame is read again when it is due.
    }
}

} // namespace Ostrel
