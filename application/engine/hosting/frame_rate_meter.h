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
    void beginAsking(double milliseconds);
    void endAsking(double milliseconds);
    /// One more frame, at a time that never goes back.
    void count(double milliseconds);

    /// 0 while it is silent.
    double framesPerSecond(double milliseconds) const { return isSilent(milliseconds) ? 0 : double(m_rate); }
    /// For 3 s and three frame distances nothing has come, though somebody asks.
    bool isSilent(double milliseconds) const {
        return isAsked(milliseconds) && milliseconds - m_latest > m_patience;
    }
    /// Not before the first window is full.
    bool isValid() const { return m_isValid; }

private:
    static constexpr double shortestSilence = 3000;
    /// Those who ask do so again within this time.
    static constexpr double longestPause = 1000;

    bool isAsked(double milliseconds) const {
        return m_isAsking || milliseconds - m_answered <= longestPause;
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
    std::atomic<bool> m_isAsking = false;
    std::atomic<double> m_answered = 0;
    /// When the latest frame came, or the first one was asked for.
    std::atomic<double> m_latest = 0;
    /// How long it may send nothing; kept over a new start, before the first frames tell.
    std::atomic<double> m_patience = shortestSilence;
    std::atomic<bool> m_isValid = false;
};
