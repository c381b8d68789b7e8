#pragma once

#include "common/system/timestamp.h"

namespace Common {

/// The distance between two times, rounded to microseconds and split up for display.
struct TimeSpan {
    Timestamp start;
    Timestamp end;
    std::uint32_t days = 0;
    std::uint32_t hours = 0;
    std::uint32_t minutes = 0;
    std::uint32_t seconds = 0;
    std::uint32_t milliseconds = 0;
    /// The fraction of the second, including the milliseconds.
    std::uint32_t microseconds = 0;
    bool negative = false;
    double totalSeconds = 0;

    TimeSpan(Timestamp start, Timestamp end);
    static TimeSpan fromSeconds(std::uint64_t seconds);

    /// "2d 01:00:00" with days, "49:00:00" without. The sign is not shown.
    Bastra::String toString(unsigned precision, bool showDays) const;
};

} // namespace Common
