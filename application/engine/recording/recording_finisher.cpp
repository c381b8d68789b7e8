/*
 * Stopped recordings wait in a list until their records have finished or been abandoned, and then
 * leave it through the callback. Finish signals, an abort, an abandoned drive and the end of event
 * naming all lead to `closeWrittenRecordings`, which alone takes recordings off the list. The
 * timer runs only from `addLast` until that last recording is returned. Its ticks show the
 * progress, notice that the user has canceled, and abandon drives that take too long after an
 * abort.
 */
#include "application/engine/recording/recording_finisher.h"

#include "application/engine/blocking_work.h"
#include "application/engine/status_messages.h"

#include <boost/weak_ptr.hpp>

#include <QCoreApplication>

#include <algorithm>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds tickInterval(100);
constexpr int progressDelayMs = 3000;

} // namespace

RecordingFinisher::RecordingFinisher(OnWritten onWritten) : m_onWritten(std::move(onWritten)) {
    m_tick.setInterval(tickInterval);
    // The timer is also the context of the connections and queued calls below, as this class isn't
    // a `QObject`. They run in the timer's thread and end with it.
    QObject::connect(&m_tick, &QTimer::timeout, &m_tick, [this] { onTick(); });
}

void RecordingFinisher::add(const Records& stopped) {
    add({stopped, false});
}

void RecordingFinisher::addLast(const Records& stopped, const QString& reason) {
    m_reason = reason;
    m_waiting.start();
    m_tick.start();
    // This only queues the first check, so the callback can't run before `addLast` has returned,
    // even if all records are already finished.
    add({stopped, true});
}

void RecordingFinisher::add(const Recording& recording) {
    m_recordings.push_back(recording);
    // The connection belongs to the record, so a shared pointer in it would keep the record alive.
    // If the record is gone when the queued call runs, `lock` gives null, which matches no
    // abandoned record.
    for (const auto& record : recording.records)
        QObject::connect(
            record.get(), &Record::sigFinished, &m_tick,
            [this, stopped = boost::weak_ptr<Record>(record)] { onFinished(stopped.lock()); },
            Qt::QueuedConnection);
    // Some records may have finished before they were added here.
    QMetaObject::invokeMethod(
        &m_tick, [this] { closeWrittenRecordings(); }, Qt::QueuedConnection);
}

void RecordingFinisher::keepOpenForEventName(const Records& records) {
    m_keptOpen = records;
    for (const auto& record : records)
        record->keepOpen(true);
}

void RecordingFinisher::stopWaitingForEventName() {
    // `m_keptOpen` is emptied first, because `closeWrittenRecordings` does nothing while it has
    // entries.
    for (const auto& record : std::exchange(m_keptOpen, {}))
        record->keepOpen(false);
    closeWrittenRecordings();
}

bool RecordingFinisher::isDone(const boost::shared_ptr<Record>& record) const {
    return record->isFinished() || m_abandoned.count(record) > 0;
}

Records RecordingFinisher::unwritten() const {
    Records records;
    for (const Recording& recording : m_recordings)
        std::ranges::remove_copy_if(recording.records, std::back_inserter(records),
                                    [this](const auto& record) { return isDone(record); });
    return records;
}

// Returns one recording, then calls itself to search the changed list afresh. With A in the
// background and B as the last one, B is held back while the size is 2. Once A has left, the next
// pass can return B. A recording without records counts as written.
void RecordingFinisher::closeWrittenRecordings() {
    const auto isWritten = [this](const Recording& recording) {
        return (!recording.isLast || m_recordings.size() == 1) &&
               std::ranges::all_of(recording.records, [this](const auto& record) { return isDone(record); });
    };
    const auto found = std::ranges::find_if(m_recordings, isWritten);
    if (isWaitingForEventName() || found == m_recordings.end())
        return;
    // It leaves the list before the callback runs, so a callback that leads back here can't return
    // it twice.
    Recording written = std::move(*found);
    m_recordings.erase(found);
    if (written.isLast) {
        m_tick.stop();
        m_progress.reset();
        m_sinceAbort.invalidate();
    }
    // Abandoned records are neither closed nor returned here, since their threads may still be
    // waiting. If all were abandoned, the callback gets an empty list.
    std::erase_if(written.records, [this](const auto& record) { return m_abandoned.count(record) > 0; });
    for (const auto& record : written.records)
        record->close();
    m_onWritten(written.records, written.isLast);
    closeWrittenRecordings();
}

void RecordingFinisher::onFinished(const boost::shared_ptr<Record>& record) {
    // The record was abandoned, but its drive was only slow.
    if (m_abandoned.erase(record) > 0) {
        if (m_abandoned.empty())
            dismissMessages(finishRecordingTopic);
        m_onWritten({record}, false);
    }
    closeWrittenRecordings();
}

void RecordingFinisher::abort() {
    if (m_recordings.empty())
        return;
    // `onTick` measures the time limit for the drives from here. A further call starts it anew.
    m_sinceAbort.start();
    for (const auto& record : unwritten())
        record->stop(true);
    closeWrittenRecordings();
}

void RecordingFinisher::abandonUnwritten() {
    m_sinceAbort.invalidate();
    for (const auto& record : unwritten()) {
        showMessage(Common::Log::Error,
                    Common::text("The last recording in \"",
                                 record->sink()->settings().destination.toStdString(),
                                 "\" isn't complete yet: its drive doesn't answer."),
                    finishRecordingTopic);
        // Never destroy the record, because its thread is still waiting for the drive and uses it.
        static auto* const allAbandoned = new Records;
        // This reference remains when `m_abandoned` drops its own, either because the drive has
        // recovered or because this object is destroyed.
        allAbandoned->push_back(record);
        record->abandon();
        m_abandoned.insert(record);
    }
    closeWrittenRecordings();
}

void RecordingFinisher::onTick() {
    // Without the check for a running abort, a canceled dialog would restart the clock at each
    // tick, and the limit would never be reached.
    if (m_sinceAbort.isValid() &&
        m_sinceAbort.hasExpired(std::chrono::milliseconds(fileCloseTimeout).count()))
        abandonUnwritten();
    else if (m_progress && m_progress->isCanceled() && !m_sinceAbort.isValid())
        abort();
    else
        showProgress();
}

void RecordingFinisher::showProgress() {
    const Records records = unwritten();
    if (isWaitingForEventName() || records.empty() || m_waiting.elapsed() <= progressDelayMs)
        return;

    // The numbers are those of the first unwritten record only. With 500 frames at the stop and
    // 120 still queued, 380 are done. They start over when another record becomes the first.
    int total = records.front()->framesAtStop();
    int done = total - records.front()->queuedFrames();
    QString text = m_reason;
    if (done >= total) {
        // Don't show a percentage. It is unknown how long the drive will take to store what is still in the
        // caches.
        text = "All frames are written. Waiting for the destination disk to store them safely.";
        done = total = 0;
    }
    if (!m_progress)
        m_progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Abort");
    // `update` may process events, and the recording may end in the meantime. This pointer keeps the dialog
    // alive until `update` returns.
    const std::shared_ptr<Questions::Progress> progress = m_progress;
    progress->update(text, done, total);
}

} // namespace Ostrel
