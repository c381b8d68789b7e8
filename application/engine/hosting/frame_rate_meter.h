#pragma once

#include <atomic>
#include <cstdint>

/// Measures a camera's frame rate over the last 3 to 6 seconds. There are two overlapping time windows, and
/// the older one determines the rate. Frames are counted on the thread that delivers them, and any thread may
/// read the results.
class FrameRateMeter {
public:
    void start(double milliseconds);
    /// Ends the measurement, but keeps the last rate.
    void stop() { m_isValid = false; }
    // Called before and after each request for a frame
    void beginRequest(double milliseconds);
    void endRequest(double milliseconds);
    /// Counts a frame. The time must never decrease.
    void count(double milliseconds);

    /// Returns 0 while a frame is overdue.
    double framesPerSecond(double milliseconds) const {
        return isFrameOverdue(milliseconds) ? 0 : double(m_rate);
    }
    /// Returns true if frames are being requested, but none has arrived for three frame intervals and at
    /// least 3 seconds.
    bool isFrameOverdue(double milliseconds) const {
        return areFramesRequested(milliseconds) && milliseconds - m_latest > m_frameTimeout;
    }
    /// Returns false until the first window is complete, and after `stop`.
    bool isValid() const { return m_isValid; }

private:
    static constexpr double minFrameTimeout = 3000;
    /// Longest pause between two requests. After a longer pause, frames no longer count as requested.
    static constexpr double maxRequestPause = 1000;

    bool areFramesRequested(double milliseconds) const {
        return m_isRequestPending || milliseconds - m_lastRequestEnd <= maxRequestPause;
    }

    struct Window {
        double start = 0;
        std::uint64_t frames = 0;
        double rate(double now) const { return static_cast<double>(frames) * 1000 / (now - start); }
    };

    Window m_older, m_younger;
    bool m_hasYounger = false;
    double m_lastUpdate = 0;
    std::atomic<double> m_rate = 0;
    std::atomic<bool> m_isRequestPending = false;
    std::atomic<double> m_lastRequestEnd = 0;
    /// Time of the latest frame, or of the first request after a pause if that was later.
    std::atomic<double> m_latest = 0;
    /// How long the camera may send no frames. Keeps its value when the measurement starts again, until new
    /// frames have been counted.
    std::atomic<double> m_frameTimeout = minFrameTimeout;
    std::atomic<bool> m_isValid = false;
};
