/*
 * Hands frames from one thread to another through a short queue, so that a fast reader waits for a
 * slow writer instead of filling the memory. One mutex guards the frames and the closed flag, and
 * closing wakes both sides.
 */
#include "application/engine/export/export_queue.h"

namespace Ostrel {

bool ExportQueue::push(ExportedFrame frame) {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_isClosed || m_frames.size() < capacity; });
    if (m_isClosed)
        return false;
    m_frames.push(std::move(frame));
    m_changed.notify_all();
    return true;
}

std::optional<ExportedFrame> ExportQueue::pop() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_isClosed || !m_frames.empty(); });
    // Empty here means closed, because the wait ends only with a frame or a closed queue.
    if (m_frames.empty())
        return {};
    ExportedFrame frame = std::move(m_frames.front());
    m_frames.pop();
    m_changed.notify_all();
    return frame;
}

void ExportQueue::close() {
    const std::lock_guard lock(m_mutex);
    m_isClosed = true;
    m_changed.notify_all();
}

bool ExportQueue::isClosed() {
    const std::lock_guard lock(m_mutex);
    return m_isClosed;
}

void ExportQueue::closeAndDiscard() {
    const std::lock_guard lock(m_mutex);
    m_isClosed = true;
    m_frames = {};
    m_changed.notify_all();
}

} // namespace Ostrel
