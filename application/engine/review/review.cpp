#include "application/engine/review/review.h"

#include "application/engine/announce.h"

#include <boost/make_shared.hpp>

#include <condition_variable>

namespace Ostrel {

namespace {

void pauseUntil(ReviewManager::Clock::time_point time, const std::stop_token& stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_until(lock, stop, time, [] { return false; });
}

} // namespace

Review::Review(const boost::shared_ptr<ReviewManager>& clock, const CameraHandle& camera,
               std::uint64_t frameCount)
    : m_clock(clock), m_camera(camera), m_frameCount(frameCount) {
    connect(
        this, &Review::sigEnded, this, [this] { emit sigFinished(m_camera->key()); }, Qt::QueuedConnection);
    m_thread = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

Review::~Review() {
    m_thread.request_stop();
    m_receivers.close();
    m_thread.join();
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
        while (const std::optional<ReviewManager::Turn> turn = m_clock->awaitTurn(camera, stop))
            if (!play(*turn, stop) && !m_clock->cameraReachedEnd(camera))
                break;
    } catch (...) {
        announce(Common::Log::Error,
                 m_camera->name().toStdString() + ": Failed to retrieve a frame during review.");
        m_clock->cameraReachedEnd(camera);
    }
    if (!stop.stop_requested())
        emit sigEnded({});
}

/// False when there is no such frame.
bool Review::play(const ReviewManager::Turn& turn, const std::stop_token& stop) {
    const std::uint64_t number = frameNumber(turn);
    if (number >= m_frameCount)
        return false;
    const Common::FrameHandle frame = takeFrame(number);
    if (frame->getTimestamp() > m_clock->spanStop())
        return false;

    if (m_shownAt)
        pauseUntil(*m_shownAt + turn.interval, stop);
    m_shownAt = Clock::now();
    const CameraKey camera = m_camera->key();
    m_receivers.deliver(boost::make_shared<CameraFrame>(CameraFrame::Review, frame, camera), true);
    m_clock->frameDelivered(camera, frame->getTimestamp());
    readAhead(number + 1);
    return true;
}

std::uint64_t Review::frameNumber(const ReviewManager::Turn& turn) const {
    using Turn = ReviewManager::Turn;
    if (turn.kind == Turn::Next && turn.time == Common::Timestamp())
        return m_next;
    if (turn.kind == Turn::Next)
        // However late it is, the span's last frame is shown.
        return std::max(m_next, std::min(firstFrameFrom(turn.time), frameAt(m_clock->spanStop())));
    if (turn.kind == Turn::From)
        return firstFrameFrom(turn.time);
    return frameAt(turn.time);
}

/// The one that the recording has at that time.
std::uint64_t Review::frameAt(Common::Timestamp time) const {
    std::uint64_t number = 0;
    return m_camera->frameNumberAtTime(time, &number, nullptr) ? number : 0;
}

/// Or the last one.
std::uint64_t Review::firstFrameFrom(Common::Timestamp time) const {
    std::uint64_t number = 0;
    Common::Timestamp found;
    if (!m_camera->frameNumberAtTime(time, &number, &found))
        return 0;
    while (found < time && number + 1 < m_frameCount && m_camera->frameTime(number + 1, &found))
        ++number;
    return number;
}

/// Raises when it can't be read.
Common::FrameHandle Review::takeFrame(std::uint64_t number) {
    Common::FrameHandle frame = std::exchange(m_nextFrame, nullptr);
    if (!frame || number != m_next)
        frame = m_camera->readFrame(number, true);
    if (!frame)
        Common::raiseUnlogged("There is no frame.");
    return frame;
}

void Review::readAhead(std::uint64_t number) {
    m_next = number;
    if (number >= m_frameCount)
        return;
    try {
        m_nextFrame = m_camera->readFrame(number, true);
    } catch (...) {
        // It is read again when its time comes.
    }
}

} // namespace Ostrel
