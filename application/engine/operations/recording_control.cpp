/*
 * Runs a recording from start to finish: it makes a sink for each usable format, feeds the
 * selected cameras' frames to a `Record` on each sink, and hands the result over at the end. A
 * start interrupts live acquisition, creates the records and acquires again before the frames are
 * attached. Ending takes two phases, since `end` only asks the records to stop and `finish` runs
 * once each of them reports that it has finished. A non-empty `m_records` is what marks a running
 * recording, so it is emptied before the final signals go out. Meanwhile a timer passes on frame
 * counts, watches the duration limit and shows progress.
 */
#include "application/engine/operations/recording_control.h"

#include "application/engine/announce.h"
#include "application/engine/displays.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/live_cameras.h"
#include "application/engine/operations/operation_manager.h"
#include "application/engine/settings.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <algorithm>
#include <mutex>

namespace Ostrel {

namespace {

// Also bounds how finely a duration limit is noticed and how often frame counts reach the
// displays.
constexpr std::chrono::milliseconds tickInterval(100);
// Measured from the first stop request, because `end` restarts `m_elapsed` there.
constexpr int progressDelayMs = 3000;

// Falls back to default settings while there is no application object.
Application::RecordSettings currentSettings() {
    return theApplication ? theApplication->recordSettings() : Application::RecordSettings();
}

// Starts from the manager's cameras, so a selected key that the manager doesn't list is dropped.
std::map<CameraKey, CameraHandle> selectedCameras() {
    const std::set<CameraKey> selected = Displays::instance().selectedCameras();
    std::map<CameraKey, CameraHandle> cameras = theApplication->cameraManager()->cameras(false);
    std::erase_if(cameras, [&](const auto& entry) { return !selected.count(entry.first); });
    return cameras;
}

// Gives one warning however many cameras are concerned. A camera counts if it has a compression
// filter and its conversion has no decoding part.
void warnOfCompression(const std::map<CameraKey, CameraHandle>& cameras) {
    const auto isLost = [](const auto& entry) {
        const Camera& camera = *entry.second;
        // What the camera has compressed itself stays so.
        return !camera.compressionFilterModule().isEmpty() &&
               SplitConversion(camera.conversion()).decoding.empty();
    };
    if (std::any_of(cameras.begin(), cameras.end(), isLost))
        announce(Common::Log::Warning, "Memory recordings cannot use compression. All compression filters "
                                       "will be removed from the recording");
}

} // namespace

/// How many frames the first recorder has of each camera, where that has changed. It tells so for
/// each frame, more often than any window could show it.
struct RecordingControl::FrameCounts : QObject {
    // The counts are written in whichever thread the sink emits from and read in the main thread.
    std::mutex mutex;
    // A newer count replaces the older one, so between two ticks this grows with the number of
    // cameras, not of frames.
    std::map<CameraKey, std::uint64_t> changed;
};

// The manager must already be able to emit when this runs, because `createRecorders` announces the
// sinks through it.
RecordingControl::RecordingControl(OperationManager& manager, LiveCameras& live)
    : m_manager(manager),
      m_live(live),
      m_formats(currentSettings().FileSinkSettings),
      m_frameCounts(new FrameCounts) {
    // The timer is only prepared here; `announceStart` starts it and `finish` stops it.
    m_tick.setInterval(tickInterval);
    QObject::connect(&m_tick, &QTimer::timeout, &m_tick, [this] { onTick(); });
    createRecorders();
}

// Defined here because `FrameCounts` is incomplete in the header, and `unique_ptr` needs the whole
// type to delete it.
RecordingControl::~RecordingControl() = default;

// Recorders

void RecordingControl::followSettings() {
    // Compares the chosen formats, not the recorders made from them. A format whose sink could not
    // be created is therefore not tried again here until the list changes.
    const QVector<FileSink::Settings> formats = currentSettings().FileSinkSettings;
    if (formats == m_formats)
        return;
    m_formats = formats;
    createRecorders();
}

// Each format fails on its own: with three formats of which the second is invalid, the first and
// third still get recorders, in that order. The signal goes out even if none is left.
void RecordingControl::createRecorders() {
    m_recorders.clear();
    for (const FileSink::Settings& format : qAsConst(m_formats)) {
        if (!format.isValid())
            continue;
        try {
            m_recorders += boost::make_shared<FileSink>(format, Operation::Record);
        } catch (...) {
            announce(Common::Log::Error, Common::currentExceptionText());
        }
    }
    emit m_manager.sigRecordFileSinksCreated();
}

// Starting

bool RecordingControl::isRecording(CameraKey camera) const {
    // `start` fills `m_cameras` before there are records, so the cameras alone don't prove that a
    // recording runs.
    return !m_records.empty() && (camera == 0 || m_cameras.count(camera) > 0);
}

// The checks throw before anything has been changed. Once acquisition has been interrupted,
// refused formats and cameras are announced instead of thrown.
void RecordingControl::start() {
    if (m_recorders.isEmpty())
        Common::raise("Recording cannot start because no recording formats have been selected");
    if (!Record::checkMemoryLimit(true, nullptr))
        Common::raise("Recording cannot start because the memory limit has been surpassed");
    if (isRecording(0))
        Common::raise("Ostrel is already recording");
    // The postponed attempt goes through `restart`, since by then no caller is left to catch what
    // `start` throws. All checks are made again.
    if (m_live.isBusy()) {
        m_live.afterwards([this] { restart(); });
        return;
    }

    interrupt(theApplication->cameraManager()->liveCamerasWithDriverFlag());
    // This choice holds for the whole recording; a later change of the selection doesn't touch it.
    m_cameras = selectedCameras();
    const Application::RecordSettings settings = currentSettings();
    m_isInMemory = settings.UseMemoryRecording;
    if (m_isInMemory && settings.MemoryOnRecordStop == Application::RecordSettings::KeepForReview)
        warnOfCompression(m_cameras);

    // One format limited to a single camera refuses the whole recording: with two cameras and two
    // formats, no record is made even for the format that could take both.
    const bool isRefused = m_cameras.size() > 1 &&
                           !std::all_of(m_recorders.begin(), m_recorders.end(), [](const auto& recorder) {
                               return recorder->recordsSeveralCameras();
                           });
    const std::vector<std::string> refusals = isRefused ? std::vector<std::string>() : createRecords();
    const auto tellRefusals = [&] {
        for (const std::string& refusal : refusals)
            announce(Common::Log::Error, refusal);
    };
    // The records exist before acquisition starts, so `isRecording(0)` tells here whether at least
    // one format was accepted.
    if (!m_live.start(keysOf(m_cameras), isRecording(0), true)) {
        tellRefusals();
        giveUpStart();
        return;
    }
    if (isRefused)
        announce(Common::Log::Warning, "The record format does not support recording with multiple cameras");
    if (m_records.empty()) {
        tellRefusals();
        m_cameras.clear();
        // Some may have been interrupted only for the recording.
        m_live.start(Displays::instance().visibleCameras(), false);
        return;
    }
    announceStart();
    // Not before: a start clears what the status line tells.
    tellRefusals();
    // Some may have been interrupted only for the start.
    m_live.followDisplays(true);
}

void RecordingControl::interrupt(std::set<CameraKey> cameras) {
    std::erase_if(cameras, [this](CameraKey key) { return !m_live.isAcquiring(key); });
    m_live.stop(cameras);
}

/// Tells which formats can't record, and why.
std::vector<std::string> RecordingControl::createRecords() {
    std::vector<std::string> refusals;
    const RecordedCameras cameras(m_cameras.begin(), m_cameras.end());
    // Taken once, so that the records of all formats share the same start time.
    const Common::Timestamp startTime = Common::Timestamp::now();
    for (const auto& recorder : qAsConst(m_recorders)) {
        try {
            const auto record = boost::make_shared<Record>(cameras, recorder, startTime);
            // Holds the record weakly, so that the connection doesn't keep its own sender alive.
            // An expired pointer locks to null, which is never in `m_records`.
            const auto isCurrent = [this, created = boost::weak_ptr<Record>(record)] {
                return std::find(m_records.begin(), m_records.end(), created.lock()) != m_records.end();
            };
            // The request is queued and may arrive after its recording has ended. Without the
            // check it would then abort the recording that followed.
            QObject::connect(
                record.get(), &Record::sigRequestStop, &m_manager,
                [this, isCurrent] {
                    if (isCurrent())
                        m_manager.stop(true);
                },
                Qt::QueuedConnection);
            // Needs no such check, because `finishWhenWritten` looks at the state of all current
            // records itself.
            QObject::connect(
                record.get(), &Record::sigFinished, &m_manager, [this] { finishWhenWritten(); },
                Qt::QueuedConnection);
            m_records.push_back(record);
        } catch (...) {
            refusals.push_back(Common::text("Unable to start recording for format '",
                                            recorder->format().toStdString(), "'. ",
                                            Common::currentExceptionText()));
        }
    }
    return refusals;
}

// Counts come from the first record alone, as each format receives the same cameras. They are
// connected before any frame is attached, so the first frames are counted too.
void RecordingControl::announceStart() {
    m_eventCount = 0;
    QObject::connect(
        m_records.front()->sink().get(), &FileSink::sigRecordStatus, m_frameCounts.get(),
        [counts = m_frameCounts.get()](CameraKey camera, std::uint64_t frames) {
            const std::lock_guard lock(counts->mutex);
            counts->changed[camera] = frames;
        },
        Qt::DirectConnection);
    // First, for only then do those cameras deliver every frame that were live already.
    for (const auto& [key, camera] : m_cameras)
        emit m_manager.sigStartOperation(Operation::Record, key);
    attach(keysOf(m_cameras));
    // Measures the recording time for the duration limit until `end` starts it anew.
    m_elapsed.start();
    m_tick.start();
}

// Undoes a start whose acquisition failed. `announceStart` hasn't run yet, so there is neither a
// tick to stop nor a count connection to remove. The refusals are collected first because
// `m_cameras` is emptied below.
void RecordingControl::giveUpStart() {
    std::string reasons;
    for (const auto& [key, camera] : m_cameras)
        if (!camera->refusal().isEmpty())
            reasons += Common::text(' ', camera->name().toStdString(), ": ", camera->refusal().toStdString());
    // From here on `isRecording(0)` is false, and queued signals from these records find nothing
    // to act on.
    const Records records = std::exchange(m_records, {});
    // Those that did start have done so for a recording.
    interrupt(keysOf(std::exchange(m_cameras, {})));
    m_restarts = false;
    for (const auto& record : records) {
        record->stop(true);
        record->close();
    }
    emit m_manager.sigRefreshLeftPaneButtons();
    announce(Common::Log::Error,
             "Recording was aborted because at least one camera could not start acquisition." + reasons);
    m_live.followDisplays(true);
    // Last, for it may ask a question: nobody is to wait for the answer.
    cleanUpRecording(records);
}

// May be given any cameras at any time: those outside the recording or without an acquisition are
// skipped, and without records nothing happens.
void RecordingControl::attach(const std::set<CameraKey>& cameras) {
    for (const auto& record : m_records)
        for (const CameraKey key : cameras)
            if (const auto acquisition = m_live.acquisition(key); acquisition && m_cameras.count(key) > 0)
                record->attach(key, acquisition);
}

// While it runs

void RecordingControl::togglePause(const std::set<CameraKey>& cameras) {
    // Several formats may report the same camera; the set makes that one signal for each.
    std::set<CameraKey> toggled;
    for (const auto& record : m_records)
        toggled.merge(record->togglePause(cameras));
    for (const CameraKey key : toggled)
        emit m_manager.sigPauseRecord(key, !m_cameras.at(key)->state().isPaused());
}

void RecordingControl::addEvent() {
    // Taken before the question, so the marker belongs to the moment of the request and not to the
    // end of typing.
    const Common::Timestamp time = Common::Timestamp::now();
    QString name;
    if (theApplication->settings().UseNamedEvents) {
        const std::optional<QString> entry =
            Questions::instance().enterText("Add New Event", "Please enter a name for this event", "");
        if (!entry)
            return;
        name = *entry;
    }
    // Every record gets the marker, but it counts as one event. If the recording ended while the
    // name was being entered, no record is left and nothing is counted.
    bool isAdded = false;
    for (const auto& record : m_records)
        isAdded |= record->addEventMarker(time.ticks(), name);
    if (!isAdded)
        return;
    ++m_eventCount;
    emit m_manager.sigNewEvent(name, time);
}

void RecordingControl::onTick() {
    showFrameCounts();
    if (m_isStopping) {
        showProgress();
        return;
    }
    // Read at each tick, so a changed duration also applies to the recording that is running.
    const Application::RecordSettings settings = currentSettings();
    // Zero means no limit. Whole seconds are compared: with a limit of 10, 9999 ms gives 9 and
    // goes on, while 10000 ms gives 10 and ends.
    if (settings.RecordDurationSeconds == 0 ||
        quint64(m_elapsed.elapsed()) / 1000 < settings.RecordDurationSeconds)
        return;
    // Until the next one can begin at once.
    if (settings.AutoRestartRecording && m_live.isBusy())
        return;
    // Must be set before `end`, which can reach `finish` at once if all records are already
    // finished.
    m_restarts = settings.AutoRestartRecording;
    end(false);
}

// Swaps the counts out under the lock and calls the displays after releasing it, so that slow
// drawing doesn't hold up the recording. `finish` calls it once more for the last counts.
void RecordingControl::showFrameCounts() {
    std::map<CameraKey, std::uint64_t> counts;
    {
        const std::lock_guard lock(m_frameCounts->mutex);
        counts.swap(m_frameCounts->changed);
    }
    for (const auto& [camera, frames] : counts)
        for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
            display->onRecordStatus(camera, frames);
}

void RecordingControl::showProgress() {
    // Cancelling becomes an abort, which drops the frames still waiting.
    if (m_progress && m_progress->isCancelled()) {
        stop(true);
        return;
    }
    if (m_restarts || m_elapsed.elapsed() <= progressDelayMs)
        return;
    // Progress follows the first unfinished record only, so the numbers may begin again when the
    // next format takes its place.
    const auto record = std::find_if(m_records.begin(), m_records.end(),
                                     [](const auto& candidate) { return !candidate->isFinished(); });
    if (record == m_records.end())
        return;

    // With 200 frames at the stop and 50 still queued, 150 are done.
    int total = (*record)->framesAtStop();
    int done = total - (*record)->queuedFrames();
    QString text = "Writing out frames stored in memory to disk.";
    if (done >= total) {
        // Nobody knows how long a drive takes for what lies in its and the system's caches.
        text = "All frames are written. Waiting for the destination disk to store them safely.";
        done = total = 0;
    } else if (!m_isInMemory) {
        const QString cameras = m_cameras.size() == 1 ? m_cameras.begin()->second->name()
                                                      : QStringLiteral("%1 cameras").arg(m_cameras.size());
        text = QStringLiteral("Destination disk speed exceeded during recording.  Writing out frames that "
                              "were cached to memory to the recording format for %1.\nTo prevent this from "
                              "occurring, switch to a destination drive that has a higher write speed or "
                              "decrease speed of the cameras being recorded.")
                   .arg(cameras);
    }
    // Created once and then reused until `finish` drops it.
    if (!m_progress)
        m_progress = Questions::instance().showProgress(QCoreApplication::applicationName(), "Abort");
    // A dialog may serve events, among them the end of the recording.
    const std::shared_ptr<Questions::Progress> progress = m_progress;
    progress->update(text, done, total);
}

// Ending

void RecordingControl::stop(bool abort) {
    m_restarts = false;
    end(abort);
}

// May be called again while frames are being written, for instance to abort after a normal stop.
// Only the first call restarts the clock and emits the signal, but each passes `abort` on to the
// records.
void RecordingControl::end(bool abort) {
    if (m_records.empty())
        return;
    if (!std::exchange(m_isStopping, true)) {
        m_elapsed.start();
        emit m_manager.sigStopOperation(Operation::StoppingRecord, 0);
    }
    for (const auto& record : m_records)
        record->stop(abort);
    // Covers records that are finished already; a queued signal arriving later finds `m_records`
    // empty.
    finishWhenWritten();
}

// With two formats, the first to finish changes nothing until the second has finished as well. A
// record that finishes before any stop was requested doesn't end the recording.
void RecordingControl::finishWhenWritten() {
    if (m_isStopping && !m_records.empty() &&
        std::all_of(m_records.begin(), m_records.end(),
                    [](const auto& record) { return record->isFinished(); }))
        finish();
}

// Clears the state before emitting, so that whoever hears the signals no longer sees a recording.
// `m_records` must not be empty, which `finishWhenWritten` ensures.
void RecordingControl::finish() {
    m_tick.stop();
    m_progress.reset();
    m_isStopping = false;
    const Records records = std::exchange(m_records, {});
    const std::set<CameraKey> cameras = keysOf(std::exchange(m_cameras, {}));
    for (const auto& record : records)
        record->close();
    // The sink may serve the next recording too, and `announceStart` would then connect to it a
    // second time.
    QObject::disconnect(records.front()->sink().get(), nullptr, m_frameCounts.get(), nullptr);
    showFrameCounts();
    for (const CameraKey key : cameras)
        emit m_manager.sigStopOperation(Operation::Record, key);

    const bool isKept =
        std::any_of(records.begin(), records.end(), [](const auto& record) { return record->keepsFrames(); });
    // Used up here, so that the wish to restart can't carry over to a later recording.
    const bool restarts = std::exchange(m_restarts, false);
    if (!isKept && !restarts)
        m_live.followDisplays(false);
    // A name isn't asked for then: nothing would be recorded until somebody answers.
    const QString folder = handOverRecording(records, !restarts);
    if (!folder.isEmpty())
        emit m_manager.sigRecordingSaved(folder);
    // Comes last, when nothing of the old recording is left in the members that `start` checks and
    // fills.
    if (restarts)
        restart();
    else if ((isKept || currentSettings().OpenForReview) && theApplication)
        theApplication->setPerspective(Application::ReviewPerspective, false);
}

// Called where nobody could handle an exception, so a failure ends here.
void RecordingControl::restart() {
    try {
        start();
    } catch (...) {
        // The log has it.
        theApplication->logMessage(Application::Status::Error,
                                   QString::fromStdString(Common::currentExceptionText()));
        // Live view has to be resumed here, because `finish` leaves that out when a restart is to
        // follow.
        m_live.followDisplays(true);
    }
}

} // namespace Ostrel
