#include "interfaces/event_markers.h"

namespace Lumetra {

ExportFilter::EventMarkers withinRecording(const ExportFilter::EventMarkers& markers, std::uint64_t firstTime,
                                           std::uint64_t lastTime) {
    const auto first = markers.lower_bound(firstTime), behindLast = markers.upper_bound(lastTime);
    ExportFilter::EventMarkers within(first, behindLast);
    // A time has one marker.
    const auto move = [&within](std::uint64_t time, const QString& text, int step) {
        while (!within.emplace(time, text).second)
            time += std::uint64_t(step);
    };
    for (auto early = markers.begin(); early != first; ++early)
        move(firstTime, early->second, 1);
    for (auto late = behindLast; late != markers.end(); ++late)
        move(lastTime, late->second, -1);
    return within;
}

} // namespace Lumetra
