#pragma once

#include "application/engine/questions.h"
#include "application/engine/recording/finished_recording.h"

#include <QElapsedTimer>
#include <QTimer>

#include <functional>
#include <list>
#include <memory>
#include <set>

namespace Ostrel {

/// Finishes writing recordings that have been stopped. Main thread only.
///
/// A recording's `Record`s are handed over when it stops and returned, closed, once all their frames are on
/// the drive. If the user aborts and a drive still doesn't respond after a few seconds, its `Record` is
/// abandoned: the thread that waits for the drive isn't joined and keeps everything it uses. If the drive
/// recovers later, that `Record` is returned on its own.
class RecordingFinisher {
public:
    /// The last one of a chain comes back behind all others.
    using OnWritten = std::function<void(const Records& closed, bool isLast)>;
    explicit RecordingFinisher(OnWritten onWritten);
    RecordingFinisher(const RecordingFinisher&) = delete;
    RecordingFinisher& operator=(const RecordingFinisher&) = delete;

    /// Nobody waits for it, as the next recording runs.
    void add(const Records& stopped);
    /// The user waits for it and for all that were added before, sees how far they are, and can give them up.
    /// `reason` tells why frames are still to be written.
    void addLast(const Records& stopped, const QString& reason);
    bool isFinishingLast() const { return m_tick.isActive(); }
    /// Drops what isn't written yet.
    void abort();

    /// While the name of an event is typed, its recording doesn't end, and no other window comes.
    void keepOpenForEventName(const Records& records);
    void stopWaitingForEventName();
    bool isWaitingForEventName() const { return !m_keptOpen.empty(); }

    /// On drives that don't answer. Nobody touches them, nor their files.
    const std::set<boost::shared_ptr<Record>>& abandoned() const { return m_abandoned; }

private:
    struct Recording {
        Records records;
        bool isLast = false;
    };

    void add(const Recording& recording);
    bool isDone(const boost::shared_ptr<Record>& record) const;
    Records unwritten() const;
    void closeWrittenRecordings();
    void onFinished(const boost::shared_ptr<Record>& record);
    void abandonUnwritten();
    void onTick();
    void showProgress();

    const OnWritten m_onWritten;
    std::list<Recording> m_recordings;
    std::set<boost::shared_ptr<Record>> m_abandoned;
    Records m_keptOpen;
    /// Runs while the user waits.
    QTimer m_tick;
    QElapsedTimer m_waiting;
    /// Invalid unless the user has given up what isn't written.
    QElapsedTimer m_sinceAbort;
    QString m_reason;
    /// Once the writing has taken long enough to be shown.
    std::shared_ptr<Questions::Progress> m_progress;
};

} // namespace Ostrel
