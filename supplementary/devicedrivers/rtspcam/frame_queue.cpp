/*
 * Passes frames from the receiving thread, which calls `push`, to the thread that calls `take`.
 * One mutex guards the entries and both flags. An overflow stays noted until `takeOverflow` or
 * `clear` resets it, whereas the wait for a key frame ends as soon as `push` stores one.
 */
#include "supplementary/devicedrivers/rtspcam/frame_queue.h"

#include <utility>

void FrameQueue::push(Entry entry) {
    constexpr std::chrono::seconds maxQueueDuration(2);
    const std::lock_guard lock(m_mutex);
    if (!m_entries.empty() && entry.arrival - m_entries.front().arrival > maxQueueDuration) {
        m_entries.clear();
        m_isWaitingForKeyFrame = m_hasOverflowed = true;
    }
    if (m_isWaitingForKeyFrame && !entry.frame.isKeyFrame)
        return;
    m_isWaitingForKeyFrame = false;
    m_entries.push_back(std::move(entry));
    m_changed.notify_all();
}

std::optional<FrameQueue::Entry> FrameQueue::take(std::chrono::milliseconds timeout,
                                                  const std::atomic<bool>& isStopped) {
    std::unique_lock lock(m_mutex);
    m_changed.wait_for(lock, timeout, [&] { return isStopped || !m_entries.empty(); });
    if (isStopped || m_entries.empty())
        return {};
    Entry entry = std::move(m_entries.front());
    m_entries.pop_front();
    return entry;
}

void FrameQueue::wake() {
    const std::lock_guard lock(m_mutex);
    // The lock matters although nothing changes here: without it, the notification could fall
    // between a waiter's check of `isStopped` and its sleep, and `take` would wait for the full
    // timeout.
    m_changed.notify_all();
}

void FrameQueue::clear() {
    const std::lock_guard lock(m_mutex);
    m_entries.clear();
    m_isWaitingForKeyFrame = m_hasOverflowed = false;
}

bool FrameQueue::takeOverflow() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_hasOverflowed, false);
}
