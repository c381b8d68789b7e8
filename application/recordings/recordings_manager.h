#pragma once

#include "application/engine/recording_info.h"

#include <boost/shared_ptr.hpp>

#include <QObject>

#include <map>
#include <mutex>

namespace Ostrel {

/// The registry of all recordings that can be reviewed. Owned by the application; changed in
/// the main thread, asked from any, except where it says otherwise.
class RecordingsManager : public QObject {
    Q_OBJECT

public:
    using RecordingMap = std::map<RecordingKey, boost::shared_ptr<RecordingInfo>>;

    RecordingsManager();
    ~RecordingsManager() override;

    /// The first one of a name keeps it: false when there is one already.
    bool addRecording(const RecordingKey& key, const boost::shared_ptr<RecordingInfo>& recording);

    /// Empty when there is none.
    boost::shared_ptr<RecordingInfo> recordingInfo(const RecordingKey& key) const;
    boost::shared_ptr<RecordingInfo> activeRecordingInfo() const;
    RecordingKey activeRecordingKey() const;
    bool containsRecording(const RecordingKey& key) const;
    int recordingCount() const;
    QString recordingName(const RecordingKey& key) const;
    // In the main thread only.
    const RecordingMap& recordingMap() const { return m_recordings; }
    RecordingKeySet recordingsInDirectory(int index) const;

signals:
    // The first two not before the application is initialised.
    void sigRecordingAdded(Ostrel::RecordingKey key);
    void sigRecordingMapChanged();
    void sigRecordingsDeleted(Ostrel::RecordingKeySet keys);
    void sigRecordingChanged(Ostrel::RecordingKey key);
    void sigNextRecordingIndex(std::uint64_t index);
    /// Empty: no recording is open any more.
    void sigActiveRecordingChanged(Ostrel::RecordingKey key);
    void sigReviewDirsChanged();
    /// -1: all.
    void sigReviewFilterChanged(int directory);
    void sigNewEvent(QString name, Common::Timestamp time);

private:
    mutable std::recursive_mutex m_mutex;
    // Guarded by `m_mutex`.
    RecordingMap m_recordings;
    RecordingKey m_activeKey;
};

} // namespace Ostrel
