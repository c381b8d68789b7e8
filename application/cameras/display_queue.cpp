#include "application/cameras/display_queue.h"

#include <algorithm>

namespace Ostrel {

namespace {
constexpr std::size_t maxLiveFrames = 4;
constexpr int maxPendingWakeUps = 2;
} // namespace

DisplayQueue::OfferResult DisplayQueue::offer(const CameraFrame::Handle& frame) {
    const std::lock_guard lock(m_mutex);
    if (m_isBlocked)
        return {true, false};
    const bool isLive = frame->source() == CameraFrame::Live;
    if (isLive != std::exchange(m_isLive, isLive))
        m_frames.clear();
    if (!isLive) {
        if (!m_frames.empty())
            return {false, false};
        m_frames.push_back(frame);
        return {true, true};
    }
    if (!isDue())
        return {true, false};
    if (m_frames.size() >= maxLiveFrames)
        m_frames.clear();
    m_frames.push_back(frame);
    if (m_pendingWakeUps >= maxPendingWakeUps)
        return {true, false};
    ++m_pendingWakeUps;
    return {true, true};
}

/// Returns true if the next live frame should be shown. The others are skipped by count, not by time, so that
/// the frames shown are evenly spread.
bool DisplayQueue::isDue() {
    if (m_limit <= 0)
        return true;
    const double skippedForEachShown = std::max(0.0, m_cameraRate / m_limit - 1);
    if (m_skipped < skippedForEachShown) {
        ++m_skipped;
        return false;
    }
    // The remainder is always less than one frame, unless the rates have changed.
    m_skipped = std::min(m_skipped - skippedForEachShown, 1.0);
    return true;
}

CameraFrame::Handle DisplayQueue::take(bool* wakesUp) {
    *wakesUp = false;
    const std::lock_guard lock(m_mutex);
    m_pendingWakeUps = std::max(0, m_pendingWakeUps - 1);
    if (m_frames.empty())
        return {};
    const CameraFrame::Handle frame = m_frames.front();
    m_frames.pop_front();
    // After the main thread was busy, there can be more frames than pending wake-ups. Without an additional
    // wake-up, all later frames would be shown late.
    if (m_isLive && !m_frames.empty() && m_pendingWakeUps == 0) {
        ++m_pendingWakeUps;
        *wakesUp = true;
    }
    return frame;
}

void DisplayQueue::block() {
    const std::lock_guard lock(m_mutex);
    m_isBlocked = true;
    m_frames.clear();
}

void DisplayQueue::unblock() {
    const std::lock_guard lock(m_mutex);
    m_isBlocked = false;
    m_skipped = 0;
}

void DisplayQueue::setRates(double camera, double limit) {
    const std::lock_guard lock(m_mutex);
    m_cameraRate = camera;
    m_limit = limit;
}

} // namespace Ostrel
