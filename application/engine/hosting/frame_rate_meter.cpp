/*
 * Counts each frame in two windows, so that the rate can move on to a window already in progress
 * instead of starting from nothing.
 */
#include "application/engine/hosting/frame_rate_meter.h"

#include <algorithm>

namespace {
constexpr double updateInterval = 500;
constexpr double windowLength = 3000;
} // namespace

void FrameRateMeter::start(double milliseconds) {
    m_older = {milliseconds};
    m_hasYounger = false;
    m_lastUpdate = milliseconds;
    m_latest = milliseconds;
    m_rate = 0;
    m_isValid = false;
}

void FrameRateMeter::beginRequest(double milliseconds) {
    if (!areFramesRequested(milliseconds))
        m_latest = milliseconds;
    m_isRequestPending = true;
}

void FrameRateMeter::endRequest(double milliseconds) {
    m_lastRequestEnd = milliseconds;
    m_isRequestPending = false;
}

void FrameRateMeter::count(double milliseconds) {
    ++m_older.frames;
    ++m_younger.frames;
    m_latest = milliseconds;
    if (milliseconds - m_lastUpdate <= updateInterval)
        return;
    m_lastUpdate = milliseconds;
    m_rate = m_older.rate(milliseconds);
    // At 0.5 frames per second this gives 6000 ms; at 10 it would give 300, so the minimum of 3000
    // applies.
    m_frameTimeout = std::max(minFrameTimeout, 3 * 1000 / m_rate);
    if (milliseconds - m_older.start <= windowLength)
        return;
    m_isValid = true;
    if (m_hasYounger && milliseconds - m_younger.start > windowLength)
        m_older = m_younger;
    else if (m_hasYounger)
        return;
    // The current frame isn't counted in the new window: it marks the start, so the window counts
    // intervals.
    m_younger = {milliseconds};
    m_hasYounger = true;
}
