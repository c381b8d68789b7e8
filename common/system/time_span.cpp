#include "common/system/time_span.h"

#include <algorithm>
#include <cstdio>

namespace Common {

TimeSpan::TimeSpan(Timestamp start, Timestamp end) : start(start), end(end) {
    const auto from = static_cast<std::uint64_t>(start.ticks());
    const auto to = static_cast<std::uint64_t>(end.ticks());
    negative = from > to;
    const std::uint64_t magnitude = negative ? from - to : to - from;
    totalSeconds = static_cast<double>(magnitude) / Timestamp::ticksPerSecond;

    const std::uint64_t rounded = (magnitude + 5) / 10;
    const std::uint64_t wholeSeconds = rounded / 1'000'000;
    days = static_cast<std::uint32_t>(wholeSeconds / 86'400);
    hours = static_cast<std::uint32_t>(wholeSeconds / 3'600 % 24);
    minutes = static_cast<std::uint32_t>(wholeSeconds / 60 % 60);
    seconds = static_cast<std::uint32_t>(wholeSeconds % 60);
    microseconds = static_cast<std::uint32_t>(rounded % 1'000'000);
    milliseconds = microseconds / 1000;
}

TimeSpan TimeSpan::fromSeconds(std::uint64_t seconds) {
    return {Timestamp(), Timestamp(static_cast<std::int64_t>(seconds * Timestamp::ticksPerSecond))};
}

Bastra::String TimeSpan::toString(unsigned precision, bool showDays) const {
    const unsigned digits = std::min(precision, 6u);
    std::uint64_t total = ((std::uint64_t{days} * 24 + hours) * 60 + minutes) * 60 + seconds;
    if (digits == 0 && microseconds >= 500'000)
        ++total;

    std::string text;
    std::uint64_t shownHours = total / 3'600;
    if (showDays) {
        if (shownHours >= 24)
            text = std::to_string(shownHours / 24) + "d ";
        shownHours %= 24;
    }
    char clock[64];
    const int length = std::snprintf(
        clock, sizeof clock, "%02llu:%02u:%02u.%06u", static_cast<unsigned long long>(shownHours),
        static_cast<unsigned>(total / 60 % 60), static_cast<unsigned>(total % 60), microseconds);
    // Remove the digits that aren't needed. If none is, also remove the point.
    text.append(clock, static_cast<std::size_t>(length) - (digits == 0 ? 7 : 6 - digits));
    return text;
}

} // namespace Common
