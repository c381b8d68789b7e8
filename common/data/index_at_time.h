#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace Common {

/// Returns the index of the span that contains `time`. If the clock was set back, several spans may contain
/// it. Then returns the last of them. If no span contains it, returns the one that ends closest before
/// `time`, or 0 if there is none. `spanOf` returns the first and the last time of a span.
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
