#include "interfaces/event_markers.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

namespace Lumetra {

ExportFilter::EventMarkers clampToRecording(const ExportFilter::EventMarkers& markers,
                                            std::uint64_t firstTime, std::uint64_t lastTime) {
    // In a damaged recording, the times of the frames can be unknown.
    if (firstTime > lastTime)
        return markers;
    // Two markers can't have the same time, and markers must keep their order.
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
