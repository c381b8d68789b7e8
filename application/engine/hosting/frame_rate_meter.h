#pragma once

#include <atomic>
#include <cstdint>

/// A camera's frame rate, taken over the last 3 to 6 seconds: of two overlapping windows the
/// older one counts. The thread that delivers the frames counts them, any thread asks.
class FrameRateMeter {
public:
    void start(double milliseconds);
    void stop() { m_isValid = false; }
    /// One more frame, at a time that never goes back.
    void count(double milliseconds);

    double framesPerSecond() const { return m_rate; }
    /// Not before the first window is full.
    bool isValid() const { return m_isValid; }

private:
    struct Window {
        double start = 0;
        std::uint64_t frames = 0;
        double rate(double now) const { return static_cast<double>(frames) * 1000 / (now - start); }
    };

    Window m_older, m_younger;
    bool m_hasYounger = false;
    double m_lastUpdate = 0;
    std::atomic<double> m_rate = 0;
    std::atomic<bool> m_isValid = false;
};
