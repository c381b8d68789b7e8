#include "application/engine/recording/recording_control.h"

#include "application/engine/blocking_work.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/live_cameras.h"
#include "application/engine/displays.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/recording/memory_use.h"
#include "application/engine/settings.h"
#include "application/engine/status_messages.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>
#include <QScopedValueRollback>

#include <algorithm>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds tickInterval(100);
constexpr int retryDelayMs = 1000;
/// How long the next recording may wait for the drive of one of its formats: while another recording is
/// running, and while none is.
constexpr int driveTimeoutMs = 60'000;
constexpr int driveTimeoutWhileNotRecordingMs = 2000;

Application::RecordSettings currentSettings() {
    return theApplication ? theApplication->recordSettings() : Application::RecordSettings();
}

bool restartsAutomatically() {
    const Application::RecordSettings settings = currentSettings();
    return settings.RecordDurationSeconds != 0 && settings.AutoRestartRecording;
}

std::map<CameraKey, CameraHandle> selectedCameras() {
    const std::set<CameraKey> selected = Displays::instance().selectedCameras();
    std::map<CameraKey, CameraHandle> cameras = theApplication->cameraManager()->cameras(false);
    std::erase_if(cameras, [&](const auto& entry) { return !selected.count(entry.first); });
    return cameras;
}

void warnOfCompression(const std::map<CameraKey, CameraHandle>& cameras) {
    const auto losesCompression = [](const auto& entry) {
        const Camera& camera = *entry.second;
        // Frames that the camera has compressed itself stay compressed.
        return !camera.compressionFilterModule().isEmpty() &&
               SplitConversion(camera.conversion()).decoding.empty();
    };
    if (std::any_of(cameras.begin(), cameras.end(), losesCompression))
        showMessage(Common::Log::Warning, "Memory recordings cannot use compression. All compression filters "
                                          "will be removed from the recording");
}

} // namespace

RecordingControl::RecordingControl(OperationManager& manager, LiveCameras& live)
    : m_manager(manager),
      m_live(live),
      m_finisher([this](const Records& records, bool isLast) { onWritten(records, isLast); }) {
    m_tick.setInterval(tickInterval);
    QObject::connect(&m_tick, &QTimer::timeout, &m_tick, [this] { onTick(); });
    updateFormats();
}

RecordingControl::~RecordingControl() = default;

void RecordingControl::updateFormats() {
    if (m_formats.choose(currentSettings().FileSinkSettings))
        emit m_manager.sigRecordFileSinksCreated();
}

// Starting

bool RecordingControl::isRecording(CameraKey camera) const {
    const bool isRunning = !m_records.empty() || m_finisher.isFinishingLast();
    return isRunning && (camera == 0 || m_cameras.count(camera) > 0);
}

void RecordingControl::start() {
    if (m_formats.open().isEmpty())
        Common::raiseUnlogged("Recording cannot start because no recording formats have been selected");
    if (isRecording(0))
        Common::raiseUnlogged("Ostrel is already recording");
    const RecordDestinations destinations = m_formats.startDestinationChecks(selectedCameras());
    const bool isWanted = runWithProgress("Preparing the recording", [destinations] {
        // A recording in memory may have been closed a moment ago.
        if (!Record::checkMemoryLimit(true, nullptr))
            releaseUnusedMemory();
        waitForChecks(destinations, driveWakeUpTimeout);
    });
    if (!isWanted)
        return;
    if (!Record::checkMemoryLimit(true, nullptr))
        Common::raiseUnlogged("Recording cannot start because the memory limit has been surpassed");
    if (m_live.isBusy()) {
        m_live.postponeAction([this] { runPostponedStart(); });
        return;
    }
    // Another click may have started a recording in the meantime.
    if (isRecording(0))
        return;

    resetToIdle();
    m_cameras = selectedCameras();
    const Application::RecordSettings settings = currentSettings();
    if (settings.UseMemoryRecording &&
        settings.MemoryOnRecordStop == Application::RecordSettings::KeepForReview)
        warnOfCompression(m_cameras);

    QStringList singleCameraFormats;
    for (const auto& format : m_formats.open())
        if (m_cameras.size() > 1 && !format->recordsSeveralCameras())
            singleCameraFormats += format->format();
    const bool hasSingleCameraFormat = !singleCameraFormats.isEmpty();
    const Start start = hasSingleCameraFormat ? Start() : createRecords(destinations);
    const bool areLive = begin(start);
    // The user may have stopped the recording while the drivers were starting. It then ends like any other.
    if (m_finisher.isFinishingLast())
        return;
    if (!areLive) {
        reportErrors(start);
        abortStart();
        return;
    }
    if (hasSingleCameraFormat)
        showMessage(Common::Log::Warning,
                    Common::text("The record format does not support recording with multiple cameras",
                                 m_formats.open().size() > 1
                                     ? ": " + singleCameraFormats.join(", ").toStdString()
                                     : ""));
    if (m_records.empty()) {
        reportErrors(start);
        m_cameras.clear();
        m_relays.clear();
        // Some cameras may have been stopped only for the recording, so start them again.
        m_live.start(Displays::instance().visibleCameras(), false);
        return;
    }
    completeStart(start);
}

/// Returns false if a camera failed to start.
bool RecordingControl::begin(const Start& start) {
    interrupt(armedForEach());
    for (const auto& [key, camera] : m_cameras)
        m_relays[key] = boost::make_shared<FrameRelay>();
    m_records = start.records;
    transferCameras({}, m_records);
    if (!m_records.empty())
        m_frameCounts = std::make_unique<RecordedFrameCounts>(*m_records.front());
    return m_live.start(keysOf(m_cameras), isRecording(0), true);
}

/// Returns the cameras that must be armed again for each recording, because their drivers require it. They
/// then start with a key frame. If a key frame is already available, the camera isn't armed again, so that
/// its live picture isn't interrupted.
std::set<CameraKey> RecordingControl::armedForEach() const {
    std::set<CameraKey> cameras = theApplication->cameraManager()->liveCamerasWithDriverFlag();
    std::erase_if(cameras,
                  [this](CameraKey key) { return !m_cameras.count(key) || m_live.hasKeyFrame(key); });
    return cameras;
}

/// Called once the recording's cameras are live.
void RecordingControl::completeStart(const Start& start) {
    onRecordingStarted();
    attach(keysOf(m_cameras));
    // Report errors now and not earlier, because the start of a recording clears the status line.
    reportErrors(start);
    // Some cameras may have been stopped only for the start of the recording, so start them again.
    m_live.updateAcquisitions(true);
}

void RecordingControl::runPostponedStart() {
    try {
        start();
    } catch (...) {
        showMessage(Common::Log::Error, Common::currentExceptionText());
        m_live.updateAcquisitions(true);
    }
}

void RecordingControl::interrupt(std::set<CameraKey> cameras) {
    std::erase_if(cameras, [this](CameraKey key) { return !m_live.isAcquiring(key); });
    m_live.stop(cameras);
}

RecordingControl::Start RecordingControl::createRecords(const RecordDestinations& destinations) {
    Start start;
    const Common::Timestamp startTime = Common::Timestamp::now();
    for (const RecordDestination& destination : destinations) {
        const boost::shared_ptr<FileSink>& format = destination.format;
        try {
            destination.check();
            start.records.push_back(createRecord(format, startTime));
        } catch (...) {
            start.errors.emplace_back(format->settings(),
                                      Common::text("Unable to start recording for format '",
                                                   format->format().toStdString(), "'. ",
                                                   Common::currentExceptionText()));
        }
    }
    return start;
}

void RecordingControl::reportErrors(const Start& start) {
    for (const auto& [format, error] : start.errors)
        showMessage(Common::Log::Error, error);
}

boost::shared_ptr<Record> RecordingControl::createRecord(const boost::shared_ptr<FileSink>& format,
                                                         Common::Timestamp startTime) {
    format->saveSettings();
    const auto record = boost::make_shared<Record>(
        RecordedCameras(m_cameras.begin(), m_cameras.end()),
        boost::make_shared<FileSink>(format->settings(), Operation::Record), startTime);
    QObject::connect(
        record.get(), &Record::sigRequestStop, &m_manager,
        [this, created = boost::weak_ptr<Record>(record)] { onFailure(created.lock()); },
        Qt::QueuedConnection);
    QObject::connect(
        record->sink().get(), &FileSink::sigCameraOmitted, &m_manager,
        [this, created = boost::weak_ptr<Record>(record)](CameraKey camera, bool isOmitted) {
            switchIfNextHasBegun();
            if (std::ranges::find(m_records, created.lock()) != m_records.end() && m_cameras.count(camera))
                m_cameras.at(camera)->onOmittedByFormat(isOmitted);
        },
        Qt::QueuedConnection);
    return record;
}

/// Moves the cameras from one recording to another. All formats of the new recording start with the same
/// frame, which directly follows the last frame of the previous recording.
void RecordingControl::transferCameras(const Records& from, const Records& to) {
    for (const auto& [key, relay] : m_relays) {
        const auto held = relay->holdFrames();
        for (const auto& record : from)
            relay->removeFrameListener(record.get());
        for (const auto& record : to) {
            record->attach(key, relay);
            if (m_cameras.at(key)->state().isPaused())
                record->togglePause({key});
        }
    }
}

std::optional<Common::Timestamp> RecordingControl::startTime() const {
    return m_records.empty() ? std::nullopt : std::optional(m_records.front()->startTime());
}

void RecordingControl::onRecordingStarted() {
    m_eventCount = 0;
    // Emit this before attaching the recording. Cameras that were already live may skip frames until they
    // know that they are being recorded.
    for (const auto& [key, camera] : m_cameras)
        emit m_manager.sigStartOperation(Operation::Record, key);
    m_sinceStart.start();
    m_tick.start();
}

void RecordingControl::abortStart() {
    std::string reasons;
    for (const auto& [key, camera] : m_cameras)
        if (!camera->startError().isEmpty())
            reasons +=
                Common::text(camera->name().toStdString(), ": ", camera->startError().toStdString(), ' ');
    const Records records = std::exchange(m_records, {});
    m_relays.clear();
    // Stop the cameras that did start, because they were started for a recording.
    interrupt(keysOf(std::exchange(m_cameras, {})));
    for (const auto& record : records) {
        record->stop(true);
        record->close();
    }
    emit m_manager.sigRefreshLeftPaneButtons();
    showMessage(Common::Log::Error,
                reasons + "Recording was aborted because at least one camera could not start acquisition.");
    m_live.updateAcquisitions(true);
    // Do this last, because it may ask the user a question, and nothing else should wait for the answer.
    cleanUpRecording(records);
}

void RecordingControl::attach(const std::set<CameraKey>& cameras) {
    for (const auto& [key, relay] : m_relays)
        if (const auto acquisition = m_live.acquisition(key); acquisition && cameras.count(key) > 0)
            relay->setSource(acquisition);
}

// During a recording

void RecordingControl::togglePause(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> toggled;
    for (const Records* const records : {&m_records, &m_next.records})
        for (const auto& record : *records)
            toggled.merge(record->togglePause(cameras));
    for (const CameraKey key : toggled)
        emit m_manager.sigPauseRecord(key, !m_cameras.at(key)->state().isPaused());
}

void RecordingControl::addEvent() {
    const Common::Timestamp time = Common::Timestamp::now();
    switchIfNextHasBegun();
    // The event belongs to this recording, even if it ends or another one starts while the user is typing the
    // name.
    const Records records = m_records;
    if (records.empty())
        return;
    // The user can't type two names at the same time.
    if (!theApplication->settings().UseNamedEvents || m_finisher.isWaitingForEventName()) {
        addEvent(records, time, {});
        return;
    }
    m_finisher.keepOpenForEventName(records);
    if (const auto name =
            Questions::instance().enterText("Add New Event", "Please enter a name for this event", ""))
        addEvent(records, time, *name);
    m_finisher.stopWaitingForEventName();
}

void RecordingControl::addEvent(const Records& records, Common::Timestamp time, const QString& name) {
    bool isAdded = false;
    for (const auto& record : records)
        isAdded |= record->addEventMarker(time.ticks(), name);
    if (!isAdded) {
        showMessage(Common::Log::Warning, "The event marker can't be stored in the recording.");
        return;
    }
    m_eventCount += !m_records.empty() && records.front() == m_records.front();
    emit m_manager.sigNewEvent(name, time);
}

void RecordingControl::onTick() {
    switchIfNextHasBegun();
    showFrameCounts();
    if (m_finisher.isFinishingLast())
        return;
    const bool goesOn = restartsAutomatically();
    if (m_isWaitingForDrive) {
        // Remove cameras that were deleted in the meantime. Otherwise, their drivers would stay open, and the
        // devices couldn't be used for anything else.
        std::erase_if(m_cameras, [known = theApplication->cameraManager()->cameras(false)](
                                     const auto& entry) { return !known.count(entry.first); });
        // If the user is reviewing a recording, don't disturb the review by starting another one.
        goesOn && !m_cameras.empty() && theApplication->isRecordPerspective() ? prepareNext() : resetToIdle();
        return;
    }
    const quint64 duration = currentSettings().RecordDurationSeconds;
    if (duration != 0 && quint64(m_sinceStart.elapsed()) / 1000 >= duration)
        goesOn ? prepareNext() : stop(false);
}

// Automatic restart

/// Prepares the next recording. The running one continues until the next one has started, because there may
/// be no user to start it again. Before that, the drives are checked in the background.
void RecordingControl::prepareNext() {
    if (m_live.isBusy())
        return;
    if (m_nextDestinations.empty()) {
        if (m_sinceNextFailed.isValid() && !m_sinceDriveCheck.hasExpired(retryDelayMs))
            return;
        m_nextDestinations = m_formats.startDestinationChecks(m_cameras);
        m_sinceDriveCheck.start();
    }
    if (waitForChecks(m_nextDestinations) ||
        m_sinceDriveCheck.hasExpired(std::chrono::milliseconds(driveWakeUpTimeout).count()))
        createNextRecording(std::exchange(m_nextDestinations, {}));
}

void RecordingControl::createNextRecording(const RecordDestinations& destinations) {
    // Don't restart on a full drive. Otherwise, an empty recording would start every second.
    if (m_isWaitingForDrive && isOneFull(destinations)) {
        resetToIdle();
        return;
    }
    const Start next = Record::checkMemoryLimit(true, nullptr)
                           ? createRecords(destinations)
                           : Start{{}, {{{}, "The memory limit has been surpassed."}}};
    if (isPostponed(next)) {
        discardRecords(next.records);
        return;
    }
    if (std::exchange(m_isWaitingForDrive, false)) {
        // Cameras that are disconnected join the recording later.
        begin(next);
        if (!m_records.empty())
            completeStart(next);
        return;
    }
    restartStreams();
    // The user may have stopped the recording in the meantime.
    const bool isRunning = !m_records.empty();
    // Create this before the recording reports its first frame.
    auto nextCounts = std::make_unique<RecordedFrameCounts>(*next.records.front());
    if (isRunning)
        transferCameras(m_next.records.empty() ? m_records : m_next.records, next.records);
    switchIfNextHasBegun();
    // Replace a next recording that is still waiting for its first frame, because it is named after the time
    // at which it was created.
    discardRecords(std::exchange(m_next, {}).records);
    if (!isRunning) {
        discardRecords(next.records);
        return;
    }
    m_next = next;
    m_nextCounts = std::move(nextCounts);
    m_sinceStart.start();
}

/// Returns true if the next recording must be tried again later, because one of its formats can't record at
/// the moment. Otherwise, a format whose drive is disconnected for a moment would miss the whole next
/// recording. After a timeout, the next recording starts with the remaining formats.
bool RecordingControl::isPostponed(const Start& next) {
    const bool isFormatMissing = std::ranges::any_of(next.errors, [this](const auto& error) {
        return m_isWaitingForDrive || std::ranges::any_of(m_records, [&](const auto& record) {
                   return !record->hasFailed() && record->sink()->settings() == error.first;
               });
    });
    const bool isWithinTimeout =
        !m_sinceNextFailed.isValid() ||
        !m_sinceNextFailed.hasExpired(m_isWaitingForDrive ? driveTimeoutWhileNotRecordingMs : driveTimeoutMs);
    if (!next.records.empty() && !(isFormatMissing && isWithinTimeout)) {
        m_sinceNextFailed.invalidate();
        return false;
    }
    if (!m_sinceNextFailed.isValid()) {
        reportErrors(next);
        m_sinceNextFailed.start();
    }
    return true;
}

void RecordingControl::resetToIdle() {
    m_isWaitingForDrive = false;
    m_tick.stop();
    m_cameras.clear();
    m_nextDestinations.clear();
    m_sinceNextFailed.invalidate();
}

/// Restarts the cameras that must be armed again for each recording, and those whose next frame can't be
/// decoded. Some cameras send a key frame only when their stream is set up. If it is no longer available, the
/// next recording couldn't be shown.
void RecordingControl::restartStreams() {
    std::set<CameraKey> cameras = armedForEach();
    for (const auto& [key, relay] : m_relays)
        if (!relay->canDecodeNextFrame())
            cameras.insert(key);
    std::erase_if(cameras, [this](CameraKey key) { return m_cameras.at(key)->deliversNoFrames(); });
    // Restart one camera after the other, because the driver of a disconnected camera may be slow.
    for (const CameraKey key : cameras)
        if (m_live.isAcquiring(key)) {
            m_live.stop({key});
            m_live.start({key}, false, true);
        }
}

/// Makes the next recording the running one if its first frame has arrived.
void RecordingControl::switchIfNextHasBegun() {
    if (std::ranges::none_of(m_next.records, [](const auto& record) { return record->hasBegun(); }))
        return;
    showFrameCounts();
    const Start next = std::exchange(m_next, {});
    const Records previous = std::exchange(m_records, next.records);
    m_frameCounts = std::move(m_nextCounts);
    for (const auto& record : previous)
        record->stop(false);
    m_finisher.add(previous);
    onRecordingStarted();
    reportErrors(next);
}

/// Discards a recording that has no frames. Its empty files are deleted without a message.
void RecordingControl::discardRecords(const Records& records) {
    for (const auto& record : records)
        record->stop(true);
    if (!records.empty())
        m_finisher.add(records);
}

void RecordingControl::showFrameCounts() {
    if (m_frameCounts)
        m_frameCounts->show();
}

// Ending

void RecordingControl::stop(bool abort) {
    if (!isRecording(0)) {
        resetToIdle();
        return;
    }
    m_isWaitingForDrive = false;
    if (!m_records.empty()) {
        // Detach the next recording first. From now on, no frame can arrive that would make it the running
        // one.
        transferCameras(m_next.records, {});
        switchIfNextHasBegun();
        discardRecords(std::exchange(m_next, {}).records);
        // All formats end with the same frame.
        transferCameras(m_records, {});
        emit m_manager.sigStopOperation(Operation::StoppingRecord, 0);
        const QString reason = backlogReason();
        for (const auto& record : m_records)
            record->stop(abort);
        m_finisher.addLast(std::exchange(m_records, {}), reason);
    }
    if (abort)
        m_finisher.abort();
}

/// Returns why there may still be frames to write. The progress dialog shows this text.
QString RecordingControl::backlogReason() const {
    if (m_records.front()->isInMemory())
        return "Writing out frames stored in memory to disk.";
    const QString cameras = m_cameras.size() == 1 ? m_cameras.begin()->second->name()
                                                  : QStringLiteral("%1 cameras").arg(m_cameras.size());
    return QStringLiteral("Destination disk speed exceeded during recording.  Writing out frames that "
                          "were cached to memory to the recording format for %1.\nTo prevent this from "
                          "occurring, switch to a destination drive that has a higher write speed or "
                          "decrease speed of the cameras being recorded.")
        .arg(cameras);
}

/// If a format fails with its first frame, the other formats keep recording. If it fails later, the whole
/// recording ends, because the user may be relying on that format. This is also how a full drive ends a
/// recording: the format throws when a frame no longer fits.
void RecordingControl::onFailure(const boost::shared_ptr<Record>& record) {
    // The record may belong to the next recording, and may have failed with its first frame.
    switchIfNextHasBegun();
    if (std::find(m_records.begin(), m_records.end(), record) == m_records.end())
        return;
    const bool goesOn =
        record->failedToBegin() && std::any_of(m_records.begin(), m_records.end(),
                                               [](const auto& other) { return !other->hasFailed(); });
    if (!goesOn) {
        m_manager.stop(true);
        // If the format rejected the first frame, it would do so again. In that case, the recording isn't
        // restarted.
        m_isWaitingForDrive = !record->failedToBegin() && restartsAutomatically();
    } else if (record == m_records.front())
        for (const auto& other : m_records)
            if (!other->hasFailed()) {
                m_frameCounts = std::make_unique<RecordedFrameCounts>(*other);
                break;
            }
}

void RecordingControl::onWritten(const Records& records, bool isLast) {
    if (isLast)
        finish(records);
    else if (const QString folder = registerRecording(records, false).folder; !folder.isEmpty())
        emit m_manager.sigRecordingSaved(folder);
}

void RecordingControl::finish(const Records& records) {
    const std::set<CameraKey> cameras = keysOf(m_cameras);
    m_relays.clear();
    showFrameCounts();
    m_frameCounts.reset();
    if (!m_isWaitingForDrive)
        resetToIdle();
    for (const CameraKey key : cameras)
        emit m_manager.sigStopOperation(Operation::Record, key);
    if (m_isWaitingForDrive) {
        m_live.updateAcquisitions(false);
        onWritten(records, false);
        return;
    }

    const bool isKept = keptInMemory(records) != nullptr;
    if (!isKept)
        m_live.updateAcquisitions(false);
    const RegisteredRecording result = registerRecording(records, true, m_finisher.abandoned());
    const bool areFilesComplete =
        std::ranges::none_of(records, [](const auto& record) { return record->isIncomplete(); });
    const bool wantsReview = isKept || (areFilesComplete && currentSettings().OpenForReview);
    if (wantsReview && !result.canBeReviewed && !result.folder.isEmpty())
        showMessage(Common::Log::Warning,
                    Common::text("The recording isn't opened for review: only \"",
                                 ExportFilterManager::nativeFormatName().toStdString(), "\" can be."));
    if (!result.folder.isEmpty())
        emit m_manager.sigRecordingSaved(result.folder);
    if (wantsReview && result.canBeReviewed && theApplication)
        theApplication->setPerspective(Application::ReviewPerspective, false);
}

} // namespace Ostrel
