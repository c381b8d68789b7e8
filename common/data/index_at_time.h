#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace Common {

/// Where a recording has a time: the piece that begins at or before it and comes nearest, or the first one.
/// Where the clock was set back, times begin anew and several pieces may have it: then it is the last of
/// them. `spanOf` tells for each piece the time at which it begins, and the last one that belongs to it.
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
