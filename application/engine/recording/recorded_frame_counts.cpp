#include "application/engine/recording/recorded_frame_counts.h"

#include "application/engine/displays.h"

#include <map>
#include <mutex>

namespace Ostrel {

struct RecordedFrameCounts::Changed {
    std::mutex mutex;
    std::map<CameraKey, std::uint64_t> frames;
};

RecordedFrameCounts::RecordedFrameCounts(const Record& record) : m_changed(std::make_shared<Changed>()) {
    // Don't disconnect this signal when another recording is counted. It may be emitted on another thread at
    // that moment, and Qt can't safely remove a connection that is being called. The connection ends with the
    // file sink, which is used for only one recording.
    FileSink* const recorder = record.sink().get();
    QObject::connect(
        recorder, &FileSink::sigRecordStatus, recorder,
        [changed = m_changed](CameraKey camera, std::uint64_t frames) {
            const std::lock_guard lock(changed->mutex);
            changed->frames[camera] = frames;
        },
        Qt::DirectConnection);
}

void RecordedFrameCounts::show() {
    std::map<CameraKey, std::uint64_t> counts;
    {
        const std::lock_guard lock(m_changed->mutex);
        counts.swap(m_changed->frames);
    }
    for (const auto& [camera, frames] : counts)
        for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
            display->onRecordStatus(camera, frames);
}

} // namespace Ostrel
