#include "application/engine/cameras/frame_receivers.h"

#include "common/system/raise.h"

#include <chrono>

namespace Ostrel {

void FrameReceivers::add(NotifyCameraFrame* receiver) {
    const std::lock_guard lock(m_mutex);
    if (m_receivers.insert(receiver).second && receiver->wantsPrerollFrames())
        m_wantPrerollFrames.insert(receiver);
    m_changed.notify_all();
}

bool FrameReceivers::isEmpty() const {
    const std::lock_guard lock(m_mutex);
    return m_receivers.empty();
}

void FrameReceivers::remove(NotifyCameraFrame* receiver) {
    std::unique_lock lock(m_mutex);
    m_receivers.erase(receiver);
    m_wantPrerollFrames.erase(receiver);
    m_changed.notify_all();
    // A receiver that removes itself while processing a frame must not wait for itself.
    if (m_thread != std::this_thread::get_id())
        m_changed.wait(lock, [&] { return m_receiving != receiver; });
}

void FrameReceivers::removeAll() {
    std::unique_lock lock(m_mutex);
    m_receivers.clear();
    m_wantPrerollFrames.clear();
    m_changed.notify_all();
    m_changed.wait(lock, [&] { return !m_receiving; });
}

void FrameReceivers::close() {
    const std::lock_guard lock(m_mutex);
    m_isClosed = true;
    m_changed.notify_all();
}

bool FrameReceivers::waitForReceiver() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_isClosed || !m_receivers.empty(); });
    return !m_isClosed;
}

void FrameReceivers::deliver(const CameraFrame::Handle& frame, bool untilTaken,
                             const PrerollFrames::Frames& prerollFrames) {
    constexpr std::chrono::milliseconds beforeNextOffer(2);
    std::unique_lock lock(m_mutex);
    m_thread = std::this_thread::get_id();
    auto next = m_receivers.begin();
    while (next != m_receivers.end()) {
        NotifyCameraFrame* const receiver = m_receiving = *next;
        const bool isBeginning = m_wantPrerollFrames.erase(receiver) > 0;
        lock.unlock();
        if (isBeginning)
            for (const CameraFrame::Handle& preroll : prerollFrames)
                offer(receiver, preroll);
        const bool isTaken = offer(receiver, frame);
        lock.lock();
        m_receiving = nullptr;
        m_changed.notify_all();
        const bool isDone = isTaken || !untilTaken || m_changed.wait_for(lock, beforeNextOffer, [&] {
            return m_isClosed || m_receivers.count(receiver) == 0;
        });
        // Receivers may have been added or removed in the meantime, so look up the position again.
        next = isDone ? m_receivers.upper_bound(receiver) : m_receivers.find(receiver);
    }
}

bool FrameReceivers::offer(NotifyCameraFrame* receiver, const CameraFrame::Handle& frame) {
    try {
        return receiver->notifyFrame(frame);
    } catch (...) {
        if (!std::exchange(m_isReported, true))
            Common::report(Common::Log::Error,
                           Common::text("A frame of camera ", frame->cameraKey(), " could not be received. ",
                                        Common::currentExceptionText()));
        return true;
    }
}

} // namespace Ostrel
