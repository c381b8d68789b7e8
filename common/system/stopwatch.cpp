#include "common/system/stopwatch.h"

#include <chrono>
#include <cmath>

namespace Common {

using Clock = std::chrono::steady_clock;

Stopwatch::Stopwatch(bool startNow) {
    if (startNow)
        start();
}

void Stopwatch::start() {
    if (!isRunning())
        m_start = queryCounter();
}

void Stopwatch::stop() {
    if (isRunning())
        m_accumulated += queryCounter() - m_start;
    m_start = 0;
}

void Stopwatch::reset() {
    m_accumulated = 0;
    m_start = 0;
}

std::int64_t Stopwatch::restart() {
    reset();
    start();
    return m_start;
}

double Stopwatch::elapsedTicks() const {
    const std::int64_t counts = m_accumulated + (isRunning() ? queryCounter() - m_start : 0);
    return std::trunc(static_cast<double>(counts) / static_cast<double>(queryFrequency()) * 10'000'000);
}

bool Stopwatch::hasElapsed(double milliseconds) {
    if (!isRunning())
        return true;
    if (elapsedMilliseconds() < milliseconds)
        return false;
    restart();
    return true;
}

std::int64_t Stopwatch::queryCounter() {
    return Clock::now().time_since_epoch().count();
}

std::int64_t Stopwatch::queryFrequency() {
    return Clock::period::den / Clock::period::num;
}

} // namespace Common
