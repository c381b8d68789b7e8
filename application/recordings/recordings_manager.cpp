#include "application/recordings/recordings_manager.h"

#include "application/engine/application.h"

namespace Ostrel {

RecordingsManager::RecordingsManager() = default;
RecordingsManager::~RecordingsManager() = default;

bool RecordingsManager::addRecording(const RecordingKey& key,
                                     const boost::shared_ptr<RecordingInfo>& recording) {
    {
        const std::lock_guard lock(m_mutex);
        if (!m_recordings.emplace(key, recording).second)
            return false;
    }
    if (theApplication->isInitialized())
        emit sigRecordingAdded(key);
    return true;
}

boost::shared_ptr<RecordingInfo> RecordingsManager::recordingInfo(const RecordingKey& key) const {
    const std::lock_guard lock(m_mutex);
    const auto found = m_recordings.find(key);
    return found == m_recordings.end() ? nullptr : found->second;
}

boost::shared_ptr<RecordingInfo> RecordingsManager::activeRecordingInfo() const {
    return recordingInfo(activeRecordingKey());
}

RecordingKey RecordingsManager::activeRecordingKey() const {
    const std::lock_guard lock(m_mutex);
    return m_activeKey;
}

bool RecordingsManager::containsRecording(const RecordingKey& key) const {
    return recordingInfo(key) != nullptr;
}

int RecordingsManager::recordingCount() const {
    const std::lock_guard lock(m_mutex);
    return int(m_recordings.size());
}

QString RecordingsManager::recordingName(const RecordingKey& key) const {
    const boost::shared_ptr<RecordingInfo> recording = recordingInfo(key);
    return recording ? recording->name : "[Recording Key: " + key + "]";
}

RecordingKeySet RecordingsManager::recordingsInDirectory(int index) const {
    RecordingKeySet keys;
    for (const auto& [key, recording] : m_recordings)
        if (recording->directoryIndex == index)
            keys.insert(key);
    return keys;
}

} // namespace Ostrel
