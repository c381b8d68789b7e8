/*
 * Keeps the markers of a recording in a map and copies them from and to a marker area in the file.
 * `load` fills the map and remembers the area if it can be reused. Later changes only set a flag,
 * and `store` then rebuilds the whole area instead of updating single markers. Each public method
 * holds the mutex throughout, even during file access.
 */
#include "software/file_export_filters/reelfile/event_markers.h"

#include "common/system/text.h"
#include "interfaces/event_markers.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

using namespace FileLayout;

namespace {

// Builds the complete area in memory. `markers` must not have more than `maxMarkers` entries, or
// they wouldn't fit. For example, with two markers and an area at 8192, the markers are at 8244
// and 8464, both have 8684 as their `end`, and this is also the first free byte.
std::vector<std::uint8_t> areaBlock(std::uint64_t area, const EventMarkers::Map& markers) {
    std::vector<std::uint8_t> block(markerAreaSize);
    // Records contain offsets in the file, so the start of the area is subtracted to get the place
    // in the block.
    const auto put = [&](std::uint64_t offset, const auto& record) {
        std::memcpy(block.data() + (offset - area), &record, sizeof record);
    };
    const std::uint64_t begin = area + sizeof(qvEVENT_MARKER_GROUP);
    std::uint64_t next = begin, last = 0;
    for (auto it = markers.begin(); it != markers.end(); ++it) {
        const bool isLast = std::next(it) == markers.end();
        Marker marker{.header = {.offset = next,
                                 .next = isLast ? 0 : next + sizeof marker,
                                 .previous = last,
                                 .end = next + (isLast ? 1 : 2) * sizeof marker,
                                 .group = area,
                                 .time = it->first}};
        Common::toWide(it->second.toUtf8(), marker.text, std::size(marker.text));
        put(next, marker);
        last = next;
        next += sizeof marker;
    }
    const std::uint32_t used = std::uint32_t(next - begin);
    put(area, qvEVENT_MARKER_GROUP{.offset = area,
                                   .capacity = markerCapacity,
                                   .markerCount = std::uint32_t(used / sizeof(Marker)),
                                   .firstMarker = last ? begin : 0,
                                   .firstFreeByte = next});
    // With the maximum of 1191 markers, only 72 bytes remain, so there is no free record.
    if (markerCapacity - used >= sizeof(Marker))
        put(next, FreeRecord{.capacity = markerCapacity - used, .lastMarker = last});
    return block;
}

} // namespace

bool EventMarkers::add(std::uint64_t time, const QString& text) {
    std::lock_guard lock(m_mutex);
    // `emplace` leaves an existing marker at this time unchanged.
    if (m_markers.size() >= maxMarkers || !m_markers.emplace(time, text).second)
        return false;
    return m_hasChanged = true;
}

bool EventMarkers::remove(std::uint64_t time) {
    std::lock_guard lock(m_mutex);
    if (m_markers.erase(time) == 0)
        return false;
    return m_hasChanged = true;
}

void EventMarkers::removeNamed(const QString& text) {
    std::lock_guard lock(m_mutex);
    const auto found =
        std::ranges::find_if(m_markers, [&text](const auto& marker) { return marker.second == text; });
    if (found == m_markers.end())
        return;
    m_markers.erase(found);
    m_hasChanged = true;
}

EventMarkers::Map EventMarkers::all() const {
    std::lock_guard lock(m_mutex);
    return m_markers;
}

void EventMarkers::load(const VideoLibraryFile& file, const SceneBlock& scene) {
    std::lock_guard lock(m_mutex);
    const std::uint64_t area = scene.record.markerArea;
    qvEVENT_MARKER_GROUP group;
    if (area == 0 || !file.read(area, group) || group.tag != qvEVENT_MARKER_GROUP().tag ||
        group.offset != area)
        return;
    // An area of another size can be read, but `store` would exceed or misdescribe it, so it
    // creates a new one.
    if (group.capacity == markerCapacity)
        m_area = area;

    // In a damaged file, the chain of markers can lead anywhere, or form a loop.
    std::uint64_t next = group.firstMarker;
    Marker marker;
    for (std::uint32_t count = 0; count < maxMarkers && next != 0; ++count, next = marker.header.next) {
        // The first comparison keeps the subtraction from wrapping around. Markers read before a
        // bad one are kept.
        if (next < area || next - area > markerAreaSize - sizeof marker || !file.read(next, marker) ||
            marker.header.tag != qvEVENT_MARKER_HEADER().tag)
            return;
        const std::uint64_t time = marker.header.time;
        m_markers[time] = QString::fromStdU16String(std::u16string(blockText(marker.text)));
    }
}

bool EventMarkers::store(VideoLibraryFile& file, SceneBlock& scene) {
    std::lock_guard lock(m_mutex);
    if (!m_hasChanged)
        return false;
    const std::uint64_t end = file.size();
    const std::uint64_t area = m_area ? m_area : roundUp(end);
    const std::vector<std::uint8_t> block =
        areaBlock(area, Lumetra::clampToRecording(m_markers, scene.record.firstTime, scene.record.lastTime));
    try {
        // The area is written before the scene block refers to it.
        file.write(area, block.data(), block.size());
        if (m_area == 0) {
            scene.record.markerArea = area;
            file.write(scene.head.offset, scene);
        }
    } catch (...) {
        // Only a new area can be undone. The flag remains set, so the next call tries again.
        if (m_area == 0) {
            scene.record.markerArea = 0;
            file.cutAt(end);
        }
        throw;
    }
    m_area = area;
    m_hasChanged = false;
    return true;
}
