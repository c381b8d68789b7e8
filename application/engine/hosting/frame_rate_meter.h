#pragma once

#include <atomic>
#include <cstdint>

/// A camera's frame rate, taken over the last 3 to 6 seconds: of two overlapping windows the
/// older one counts. The thread that delivers the frames counts them, any thread asks.
class FrameRateMeter {
public:
    void start(double milliseconds);
    /// The rate stays.
    void stop() { m_isValid = false; }
    // The camera is asked for a frame, and has answered.
    void beginRequest(double milliseconds);
    void endRequest(double milliseconds);
    /// One more frame, at a time that never goes back.
    void count(double milliseconds);

    /// 0 while a frame is overdue.
    double framesPerSecond(double milliseconds) const {
        return isFrameOverdue(milliseconds) ? 0 : double(m_rate);
    }
    /// For 3 s and three frame distances nothing has come, though somebody asks.
    bool isFrameOverdue(double milliseconds) const {
        return areFramesRequested(milliseconds) && milliseconds - m_latest > m_frameTimeout;
    }
    /// Not before the first window is full.
    bool isValid() const { return m_isValid; }

private:
    static constexpr double minFrameTimeout = 3000;
    /// Those who ask do so again within this time.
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
    /// When the latest frame came, or the first one was asked for.
    std::atomic<double> m_latest = 0;
    /// How long it may send nothing; kept over a new start, before the first frames tell.
    std::atomic<double> m_frameTimeout = minFrameTimeout;
    std::atomic<bool> m_isValid = false;
};
