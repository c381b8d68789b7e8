#pragma once

#include <cstdint>

namespace Common {

/// Elapsed time over several start and stop phases. For one thread at a time.
class Stopwatch {
public:
    explicit Stopwatch(bool startNow = false);
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;
    virtual ~Stopwatch() = default;

    void start();
    void stop();
    /// Stops as well.
    void reset();
    /// Gives the new start count.
    std::int64_t restart();
    bool isRunning() const { return m_start > 0; }

    /// Whole 100-nanosecond ticks.
    double elapsedTicks() const;
    double elapsedMilliseconds() const { return elapsedTicks() / 10'000; }
    double elapsedSeconds() const { return elapsedTicks() / 10'000'000; }
    /// For rate limits: true, and restarted, when the interval has passed; true as well
    /// when the stopwatch isn't running, which it then stays.
    bool hasElapsed(double milliseconds);

    /// Of the steady clock, with so many counts a second.
    static std::int64_t queryCounter();
    static std::int64_t queryFrequency();

private:
    std::int64_t m_start = 0; // 0: stopped
    std::int64_t m_accumulated = 0;
};

} // namespace Common
