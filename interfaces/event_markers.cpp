#include "interfaces/event_markers.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

namespace Lumetra {

ExportFilter::EventMarkers clampToRecording(const ExportFilter::EventMarkers& markers,
                                            std::uint64_t firstTime, std::uint64_t lastTime) {
    // Of a damaged recording nobody knows the times.
    if (firstTime > lastTime)
        return markers;
    // A time has one marker, and all stay in their order.
    std::vector<std::pair<std::uint64_t, QString>> within(markers.begin(), markers.end());
    std::uint64_t earliest = firstTime, latest = lastTime;
    for (auto& [time, text] : within) {
        time = std::max(time, earliest);
        earliest = time + 1;
    }
    for (auto& [time, text] : std::views::reverse(within)) {
        time = std::min(time, latest);
        latest = time - 1;
    }
    return {within.begin(), within.end()};
}

} // namespace Lumetra
