/*
 * Holds stopped recordings until their records are finished or lost, then closes the finished ones
 * and passes them to the callback. `giveBackWritten` is the only way out of the list, and whatever
 * may complete a recording calls it. While the last recording is pending, a timer moves through
 * the stages of waiting: first silence, then a progress dialog, then giving up if the user
 * cancels, and finally leaving behind the records that still haven't finished.
 */
#include "application/engine/recording/write_out.h"

#include "application/engine/announce.h"
#include "application/engine/await_drive.h"

#include <boost/weak_ptr.hpp>

#include <QCoreApplication>

#include <algorithm>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds tickInterval(100);
// Recordings that are written within this time end without a dialog.
constexpr int progressDelayMs = 3000;

} // namespace

WriteOut::WriteOut(GiveBack giveBack) : m_giveBack(std::move(giveBack)) {
    m_tick.setInterval(tickInterval);
    QObject::connect(&m_tick, &QTimer::timeout, &m_tick, [this] { onTick(); });
}

void WriteOut::add(const Records& stopped) {
    add({stopped, false});
}

void WriteOut::addLast(const Records& stopped, const QString& backlog) {
    m_backlog = backlog;
    m_waiting.start();
    // The timer runs for the last recording only. Those added without it finish through their
    // signals alone, with no dialog.
    m_tick.start();
    add({stopped, true});
}

void WriteOut::add(const Recording& recording) {
    m_recordings.push_back(recording);
    // Queued delivery keeps `onFinished` out of the code that emits the signal. The weak pointer
    // avoids a cycle, as the record owns the connection that holds it.
    for (const auto& record : recording.records)
        QObject::connect(
            record.get(), &Record::sigFinished, &m_tick,
            [this, stopped = boost::weak_ptr<Record>(record)] { onFinished(stopped.lock()); },
            Qt::QueuedConnection);
    // Some have finished before they came here.
    QMetaObject::invokeMethod(
        &m_tick, [this] { giveBackWritten(); }, Qt::QueuedConnection);
}

void WriteOut::holdBack(const Records& records) {
    // While this list has entries, no recording at all is given back, not just the ones in it.
    m_heldBack = records;
    for (const auto& record : records)
        record->keepOpen(true);
}

void WriteOut::letGo() {
    for (const auto& record : std::exchange(m_heldBack, {}))
        record->keepOpen(false);
    giveBackWritten();
}

bool WriteOut::isDone(const boost::shared_ptr<Record>& record) const {
    // A lost record counts as done despite its missing frames. Otherwise its recording could never
    // leave the list.
    return record->isFinished() || m_lost.count(record) > 0;
}

Records WriteOut::unwritten() const {
    Records records;
    for (const Recording& recording : m_recordings)
        std::ranges::remove_copy_if(recording.records, std::back_inserter(records),
                                    [this](const auto& record) { return isDone(record); });
    return records;
}

void WriteOut::giveBackWritten() {
    const auto isWritten = [this](const Recording& recording) {
        // The last recording must be alone in the list. If it is written while two earlier ones
        // aren't, it waits until the size has gone from 3 to 1.
        return (!recording.isLast || m_recordings.size() == 1) &&
               std::ranges::all_of(recording.records, [this](const auto& record) { return isDone(record); });
    };
    const auto found = std::ranges::find_if(m_recordings, isWritten);
    if (isHeldBack() || found == m_recordings.end())
        return;
    Recording written = std::move(*found);
    m_recordings.erase(found);
    // All waiting state is reset before the callback, so a new series that is started there keeps
    // its own timer and dialog.
    if (written.isLast) {
        m_tick.stop();
        m_progress.reset();
        m_givenUp.invalidate();
    }
    std::erase_if(written.records, [this](const auto& record) { return m_lost.count(record) > 0; });
    for (const auto& record : written.records)
        record->close();
    m_giveBack(written.records, written.isLast);
    // The search starts again, because the callback may have changed the list and several
    // recordings may be ready.
    giveBackWritten();
}

void WriteOut::onFinished(const boost::shared_ptr<Record>& record) {
    // Its drive was only slow.
    if (m_lost.erase(record) > 0) {
        if (m_lost.empty())
            settle(endOfRecording);
        m_giveBack({record}, false);
    }
    giveBackWritten();
}

void WriteOut::giveUp() {
    if (m_recordings.empty())
        return;
    m_givenUp.start();
    // This covers the recordings in the background too, since the last one can't be given back
    // before them.
    for (const auto& record : unwritten())
        record->stop(true);
    giveBackWritten();
}

void WriteOut::leaveBehind() {
    m_givenUp.invalidate();
    // `unwritten` returns a copy, so marking records as lost doesn't disturb the loop.
    for (const auto& record : unwritten()) {
        announce(Common::Log::Error,
                 Common::text("The last recording in \"",
                              record->sink()->settings().destination.toStdString(),
                              "\" isn't complete yet: its drive doesn't answer."),
                 endOfRecording);
        // Its thread is still waiting there, and keeps all that it uses.
        static auto* const everLost = new Records;
        everLost->push_back(record);
        record->abandon();
        m_lost.insert(record);
    }
    giveBackWritten();
}

void WriteOut::onTick() {
    // The limit counts from `giveUp`, not from the stop. A slow drive is thus given any amount of
    // time until the user cancels.
    if (m_givenUp.isValid() && m_givenUp.hasExpired(std::chrono::milliseconds(letGoLimit).count()))
        leaveBehind();
    else if (m_progress && m_progress->isCancelled() && !m_givenUp.isValid())
        giveUp();
    else
        showProgress();
}

void WriteOut::showProgress() {
    const Records records = unwritten();
    if (isHeldBack() || records.empty() || m_waiting.elapsed() <= progressDelayMs)
        return;

    int total = records.front()->framesAtStop();
    int done = total - records.front()->queuedFrames();
    QString text = m_backlog;
    // This also applies if no frames were left at the stop: with 0 of 0, there is no percentage to
    // show.
    if (done >= total) {
        // Nobody knows how long a drive takes for what lies in its and the system's caches.
        text = "All frames are written. Waiting for the destination disk to store them safely.";
        done = total = 0;
    }
    if (!m_progress)
        m_progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Abort");
    // A dialog may serve events, among them the end of the recording.
    const std::shared_ptr<Questions::Progress> progress = m_progress;
    progress->update(text, done, total);
}

} // namespace Ostrel
