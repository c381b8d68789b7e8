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
    /// Returns the value of `queryCounter` at the new start.
    std::int64_t restart();
    bool isRunning() const { return m_start > 0; }

    /// Returns the elapsed time in ticks of 100 ns, rounded down.
    double elapsedTicks() const;
    double elapsedMilliseconds() const { return elapsedTicks() / 10'000; }
    double elapsedSeconds() const { return elapsedTicks() / 10'000'000; }
    /// For things that should happen at most once in this interval. If the interval has passed, restarts the
    /// stopwatch and returns true. Also returns true if the stopwatch isn't running, but doesn't start it.
    bool hasElapsed(double milliseconds);

    /// Returns the value of the steady clock, which increases by `queryFrequency` every second.
    static std::int64_t queryCounter();
    static std::int64_t queryFrequency();

private:
    std::int64_t m_start = 0; // 0: stopped
    std::int64_t m_accumulated = 0;
};

} // namespace Common
