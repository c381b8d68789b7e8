/*
 * Hands conversions from the caller to a background task through a map that holds at most one
 * entry per stream. `store` puts the newest value there and starts a task only if none is running.
 * The task empties the map and then ends. The mutex protects the map and `isStoring`, but isn't
 * held while the file is written, so `store` doesn't wait for the drive.
 */
#include "application/engine/library/stored_conversions.h"

#include "application/engine/recording/file_sink.h"
#include "application/engine/status_messages.h"
#include "common/system/run_in_background.h"

#include <boost/make_shared.hpp>

#include <map>
#include <mutex>
#include <set>

namespace Ostrel {

using Lumetra::ExportFilter;

struct StoredConversions::Changes {
    void storeAll();

    boost::shared_ptr<FileSink> reader;
    /// Used only on the thread that stores the conversions.
    std::set<int> failedStreams;

    std::mutex mutex;
    // Protected by `mutex`
    std::map<int, ExportFilter::CameraDataHandle> waiting;
    bool isStoring = false;
};

StoredConversions::StoredConversions(const boost::shared_ptr<FileSink>& reader)
    : m_changes(std::make_shared<Changes>()) {
    m_changes->reader = reader;
    // Makes the future ready from the start, so waiting for `areStored` before the first `store`
    // returns at once.
    std::promise<void> nothing;
    nothing.set_value();
    m_areStored = nothing.get_future().share();
}

void StoredConversions::store(const ExportFilter::CameraData& stream) {
    {
        const std::lock_guard lock(m_changes->mutex);
        // Replaces a value of the same stream that the task hasn't taken yet.
        m_changes->waiting[stream.stream] = boost::make_shared<ExportFilter::CameraData>(stream);
        if (std::exchange(m_changes->isStoring, true))
            return;
    }
    // The task holds its own reference to the shared state, so the reader and the map outlive this
    // object if necessary.
    m_areStored = Common::runInBackground([changes = m_changes] { changes->storeAll(); }).share();
}

void StoredConversions::Changes::storeAll() {
    // The lock is held whenever this condition is evaluated. `isStoring` therefore becomes false
    // in the same step in which the map is found empty, and `store` can't leave an entry behind
    // that no task picks up.
    for (std::unique_lock lock(mutex); isStoring = !waiting.empty(), isStoring; lock.lock()) {
        const ExportFilter::CameraDataHandle stream = waiting.extract(waiting.begin()).mapped();
        lock.unlock();
        // Success clears the mark, so a later failure of the same stream is shown again.
        if (reader->updateCameraData(stream))
            failedStreams.erase(stream->stream);
        // Show this only once for each stream, because its conversion may change many times.
        else if (failedStreams.insert(stream->stream).second)
            showMessage(
                Common::Log::Warning,
                Common::text("The conversion of camera ", stream->name.toStdString(),
                             " cannot be stored in its recording. It is lost when the recording is closed."));
    }
}

} // namespace Ostrel
