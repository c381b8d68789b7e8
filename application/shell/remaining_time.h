#pragma once

#include <algorithm>
#include <chrono>
#include <limits>
#include <optional>

namespace Ostrel {

/// Estimates how long the drive has space for the current recording, using the rate at which it has filled up
/// since the recording began.
class RemainingTime {
public:
    /// A steady clock, because the system time may be changed during a recording.
    using Clock = std::chrono::steady_clock;

    /// Called when a recording begins.
    void begin() { m_consumed = m_seconds = 0; }

    /// `minFreeSpace` is the part of both the available space and the largest possible file that the
    /// recording leaves unused.
    void addSample(std::uint64_t available, std::uint64_t minFreeSpace, Clock::time_point now,
                   std::uint64_t maxFileSize = std::numeric_limits<std::int64_t>::max()) {
        available -= std::min(available, minFreeSpace);
        m_usableFileSize = double(maxFileSize - std::min(maxFileSize, minFreeSpace));
        if (m_time != Clock::time_point() && now > m_time) {
            // The available space can also increase, because another program frees some.
            m_consumed += double(m_available) - double(available);
            m_seconds += std::chrono::duration<double>(now - m_time).count();
        }
        m_available = available;
        m_time = now;
    }

    /// Returns the remaining time in seconds, or nothing if the drive isn't filling up.
    std::optional<std::uint64_t> seconds() const {
        if (m_consumed <= 0 || m_seconds <= 0)
            return {};
        const double recordableBytes =
            std::min(double(m_available), std::max(m_usableFileSize - m_consumed, 0.0));
        return std::uint64_t(recordableBytes / (m_consumed / m_seconds));
    }

private:
    std::uint64_t m_available = 0;
    double m_usableFileSize = 0;
    Clock::time_point m_time;
    double m_consumed = 0;
    double m_seconds = 0;
};

} // namespace Ostrel
