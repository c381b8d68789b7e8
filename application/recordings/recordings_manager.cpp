/*
 * Holds the recordings in a map by key, together with the key of the active one, and answers
 * questions about them. The lookups of one recording, its name and the active one go through
 * recordingInfo(), which locks the mutex and hands out a shared pointer. Adding changes the map
 * under the same mutex and then tells listeners by signal.
 */
#include "application/recordings/recordings_manager.h"

#include "application/engine/application.h"

#include <mutex>

namespace Ostrel {

struct RecordingsManager::Impl {
    // Recursive, so that a function that holds it may call another one that locks it in the same
    // thread.
    mutable std::recursive_mutex mutex;
    // Guarded by `mutex`.
    RecordingMap recordings;
    // Looked up in the map when the active recording is asked for; a key that isn't there gives a
    // null recording.
    RecordingKey activeKey;
};

RecordingsManager::RecordingsManager() : m_impl(new Impl) {}
RecordingsManager::~RecordingsManager() = default;

// The recording must not be null, because recordingsInDirectory() and the combo box dereference
// the entries unchecked. If the key exists, emplace() leaves the old entry as it is, and the
// result is false without a signal.
bool RecordingsManager::addRecording(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    {
        const std::lock_guard lock(m_impl->mutex);
        if (!m_impl->recordings.emplace(key, recording).second)
            return false;
    }
    // The mutex is released by now, so slots that the signal calls directly don't keep other
    // threads waiting for it. Before the application is initialised the recording is added
    // silently, and true is returned all the same.
    if (theApplication->isInitialized())
        emit sigRecordingAdded(key);
    return true;
}

// The pointer is copied under the mutex, so the caller's recording stays alive even if its entry
// leaves the map. The mutex protects the map and not the fields of the recording.
boost::shared_ptr<RecordingInfo> RecordingsManager::recordingInfo(const RecordingKey& key) const {
    const std::lock_guard lock(m_impl->mutex);
    const auto found = m_impl->recordings.find(key);
    return found == m_impl->recordings.end() ? nullptr : found->second;
}

// Locks twice, for the key and then for the lookup, so the result belongs to the key as it was
// read first.
boost::shared_ptr<RecordingInfo> RecordingsManager::activeRecordingInfo() const {
    return recordingInfo(activeRecordingKey());
}

RecordingKey RecordingsManager::activeRecordingKey() const {
    const std::lock_guard lock(m_impl->mutex);
    return m_impl->activeKey;
}

// An entry with a null pointer would count as not contained, although recordingCount() includes
// it.
bool RecordingsManager::containsRecording(const RecordingKey& key) const {
    return recordingInfo(key) != nullptr;
}

int RecordingsManager::recordingCount() const {
    const std::lock_guard lock(m_impl->mutex);
    return int(m_impl->recordings.size());
}

QString RecordingsManager::recordingName(const RecordingKey& key) const {
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    // An unknown key still gives a text that can be shown: "k1" becomes "[Recording Key: k1]".
    return recording ? recording->name : "[Recording Key: " + key + "]";
}

// Gives the live map and not a copy, and takes no lock, so a caller that keeps the reference sees
// later additions.
const RecordingsManager::RecordingMap& RecordingsManager::recordingMap() const {
    return m_impl->recordings;
}

RecordingKeySet RecordingsManager::recordingsInDirectory(int index) const {
    RecordingKeySet keys;
    // Compares the index exactly. Unlike in the combo box's filter, -1 doesn't mean all here: it
    // finds just the recordings whose own index is -1.
    for (const auto& [key, recording] : m_impl->recordings)
        if (recording->directoryIndex == index)
            keys.insert(key);
    return keys;
}

// Their places, until the real ones land in a few minutes.
void RecordingsManager::connectSignals() {}
void RecordingsManager::loadRecordings() {}
void RecordingsManager::shutdown() {}
RecordingKey RecordingsManager::nextRecording(const RecordingKey&) const {
    return {};
}
RecordingKey RecordingsManager::previousRecording(const RecordingKey&) const {
    return {};
}
RecordingKey RecordingsManager::lastRecording() const {
    return {};
}
bool RecordingsManager::openRecording(const RecordingKey&) {
    return false;
}
bool RecordingsManager::closeActiveRecording() {
    return false;
}
bool RecordingsManager::closeMemoryRecording() {
    return true;
}
bool RecordingsManager::renameRecording(const RecordingKey&, const QString&) {
    return false;
}
bool RecordingsManager::deleteRecordings(const RecordingKeySet&) {
    return false;
}
bool RecordingsManager::deleteAllRecordings() {
    return false;
}
void RecordingsManager::addRecording(const QString&, const boost::shared_ptr<FileSink>&, bool, int) {}
void RecordingsManager::addMemoryRecording(const boost::shared_ptr<MemoryFileSink>&, Common::Timestamp,
                                           bool) {}
void RecordingsManager::addEvent(Common::Timestamp, bool, const QString&) {}
void RecordingsManager::removeEvent(Common::Timestamp) {}
bool RecordingsManager::eventName(Common::Timestamp, QString&) const {
    return false;
}
RecordingsManager::ReviewDirectories RecordingsManager::reviewDirectories() const {
    return {};
}
int RecordingsManager::reviewDirectoryIndex(const QString&) const {
    return -1;
}
QString RecordingsManager::reviewDirectoryPath(int) const {
    return {};
}
int RecordingsManager::reviewFilterIndex() {
    return -1;
}
void RecordingsManager::setReviewFilter(int) {}

} // namespace Ostrel
