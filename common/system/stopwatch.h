#pragma once

#include <cstdint>
#include <memory>

namespace Common {

/// Elapsed time over several start and stop phases. For one thread at a time.
class Stopwatch {
public:
    explicit Stopwatch(bool startNow = false);
    virtual ~Stopwatch();

    void start();
    void stop();
    void reset();
    /// Gives the new start count.
    std::int64_t restart();
    bool isRunning() const;

    double elapsedTicks() const;
    double elapsedMilliseconds() const;
    double elapsedSeconds() const;
    /// For rate limits: true, and restarted, when the interval has passed; true as well
    /// when the stopwatch isn't running, which it then stays.
    bool hasElapsed(double milliseconds);

    static std::int64_t queryCounter();
    static std::int64_t queryFrequency();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Common
