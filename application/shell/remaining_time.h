#pragma once

#include <algorithm>
#include <chrono>
#include <limits>
#include <optional>

namespace Ostrel {

/// How long a drive has room for the recording that runs, at the rate at which it has filled
/// up since the recording began.
class RemainingTime {
public:
    /// The computer's own may be set while a recording runs.
    using Clock = std::chrono::steady_clock;

    /// A new recording.
    void begin() { m_consumed = m_seconds = 0; }

    /// Of the space that is available, and of the largest file, the recording leaves so much free.
    void addSample(std::uint64_t available, std::uint64_t minFreeSpace, Clock::time_point now,
                   std::uint64_t maxFileSize = std::numeric_limits<std::int64_t>::max()) {
        available -= std::min(available, minFreeSpace);
        m_usableFileSize = double(maxFileSize - std::min(maxFileSize, minFreeSpace));
        if (m_time != Clock::time_point() && now > m_time) {
            // It grows when another program makes room.
            m_consumed += double(m_available) - double(available);
            m_seconds += std::chrono::duration<double>(now - m_time).count();
        }
        m_available = available;
        m_time = now;
    }

    /// In seconds; nothing while the drive doesn't fill up.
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
