#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace Common {

/// Returns the index of the span that has a time: the nearest that begins at or before it, or else 0.
/// Where the clock was set back, times begin again and several spans may have it: then it is the last of
/// them. `spanOf` returns the time at which a span begins, and the last one that belongs to it.
template <typename SpanOf>
std::size_t indexAtTime(std::size_t count, std::uint64_t time, SpanOf spanOf) {
    std::size_t found = 0;
    std::uint64_t nearest = 0;
    for (std::size_t index = 0; index < count; ++index) {
        const auto [begin, end] = spanOf(index);
        if (begin <= time && std::min<std::uint64_t>(end, time) >= nearest) {
            nearest = std::min<std::uint64_t>(end, time);
            found = index;
        }
    }
    return found;
}

} // namespace Common
