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
    /// Receives the closed records of a recording. The last recording of a series is returned after all
    /// others.
    using OnWritten = std::function<void(const Records& closed, bool isLast)>;
    explicit RecordingFinisher(OnWritten onWritten);
    RecordingFinisher(const RecordingFinisher&) = delete;
    RecordingFinisher& operator=(const RecordingFinisher&) = delete;

    /// Finishes a recording in the background while the next one is already running.
    void add(const Records& stopped);
    /// Finishes the last recording of a series. The user waits for it and for all recordings added before. If
    /// this takes a while, a dialog shows the progress and `reason`, and lets the user abort. `reason` says
    /// why there are still frames to write.
    void addLast(const Records& stopped, const QString& reason);
    bool isFinishingLast() const { return m_tick.isActive(); }
    /// Discards all frames that haven't been written yet.
    void abort();

    /// Keeps the recording open while the user is typing the name of an event, and shows no other dialog in
    /// the meantime.
    void keepOpenForEventName(const Records& records);
    void stopWaitingForEventName();
    bool isWaitingForEventName() const { return !m_keptOpen.empty(); }

    /// Records whose drives don't respond. No other code may use them or their files.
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
    /// Runs while the user is waiting.
    QTimer m_tick;
    QElapsedTimer m_waiting;
    /// Time since the recording was aborted; invalid if it wasn't.
    QElapsedTimer m_sinceAbort;
    QString m_reason;
    /// Null until the user has waited long enough for a dialog to be shown.
    std::shared_ptr<Questions::Progress> m_progress;
};

} // namespace Ostrel
