/*
 * Presents the frames that a `Record` keeps in memory as a recording with numbered streams.
 * `openForReading` must come first: it lets the record fill its frame store from its queue, and it
 * builds the list that turns stream numbers into camera keys. Event markers are copied once, at
 * construction, and later changes stay in this object.
 */
#include "application/engine/recording/memory_file_sink.h"

namespace Ostrel {

namespace {

FileSink::Settings settingsOf(const boost::shared_ptr<Record>& store) {
    FileSink::Settings settings;
    settings.format = FileSink::memoryFormat;
    // This is empty if the record has never started its own sink.
    if (store)
        settings.destination = store->recordingPath();
    return settings;
}

} // namespace

MemoryFileSink::MemoryFileSink(const boost::shared_ptr<Record>& store)
    : FileSink(settingsOf(store), Operation::Review), m_store(store) {
    if (store)
        m_markers = store->eventMarkers();
}

MemoryFileSink::~MemoryFileSink() = default;

// The callers treat 0 as "no frame". This check also keeps them from using a null `m_store`,
// because streams are only listed if there is a store.
CameraKey MemoryFileSink::cameraOf(int stream) const {
    return stream >= 0 && std::size_t(stream) < m_streams.size() ? m_streams[std::size_t(stream)] : 0;
}

bool MemoryFileSink::supportsReview() {
    return m_store != nullptr;
}

bool MemoryFileSink::openForReading(const QString&) {
    if (!m_store)
        return false;
    // Set even if no camera has frames and the result is false. It is never set without a store,
    // so `cameraData` needs no further check.
    m_reading = true;
    m_store->prepareForReading();
    // Opening again must not append the same cameras a second time.
    m_streams.clear();
    for (const CameraKey camera : m_store->cameras())
        if (m_store->frameCount(camera) != 0)
            m_streams.push_back(camera);
    return !m_streams.empty();
}

/// Does nothing: the frames exist only in memory, so they stay readable as long as this object exists.
bool MemoryFileSink::closeReading() {
    return true;
}

bool MemoryFileSink::frameNumberAtTime(int stream, Common::Timestamp time, std::uint64_t* frameNumber,
                                       Common::Timestamp* frameTime) {
    const CameraKey camera = cameraOf(stream);
    return camera && m_store->memoryFrameNumberAtTime(camera, time, frameNumber, frameTime);
}

bool MemoryFileSink::frameTime(int stream, std::uint64_t frameNumber, Common::Timestamp* time) {
    const CameraKey camera = cameraOf(stream);
    return camera && m_store->memoryFrameTime(camera, frameNumber, time);
}

Common::FrameHandle MemoryFileSink::readFrame(int stream, std::uint64_t frameNumber) {
    const CameraKey camera = cameraOf(stream);
    return camera ? m_store->memoryFrame(camera, frameNumber) : nullptr;
}

Lumetra::ExportFilter::CameraDataList MemoryFileSink::cameraData() {
    return m_reading ? m_store->memoryCameraData() : nullptr;
}

bool MemoryFileSink::updateCameraData(const Lumetra::ExportFilter::CameraDataHandle&) {
    return true;
}

// Event markers

bool MemoryFileSink::supportsEventMarkers() {
    return m_reading;
}

bool MemoryFileSink::addEventMarker(std::uint64_t time, const QString& text) {
    // Replaces the text of a marker that already exists at this time.
    if (m_reading)
        m_markers[time] = text;
    return m_reading;
}

bool MemoryFileSink::removeEventMarker(std::uint64_t time) {
    m_markers.erase(time);
    return m_reading;
}

bool MemoryFileSink::removeEventMarkerNamed(const QString& text) {
    // If several markers have this text, only the earliest is removed. The result doesn't tell
    // whether one was found.
    const auto found = std::find_if(m_markers.begin(), m_markers.end(),
                                    [&](const auto& marker) { return marker.second == text; });
    if (found != m_markers.end())
        m_markers.erase(found);
    return m_reading;
}

bool MemoryFileSink::eventMarkers(Lumetra::ExportFilter::EventMarkers& markers) {
    markers.insert(m_markers.begin(), m_markers.end());
    return m_reading;
}

} // namespace Ostrel
