#include "application/engine/recording/recording_control.h"

#include "application/engine/announce.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/live_cameras.h"
#include "application/engine/displays.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/hosting/export_filter_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/recording/destination_check.h"
#include "application/engine/settings.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <algorithm>
#include <mutex>

namespace Ostrel {

namespace {

constexpr std::chrono::milliseconds tickInterval(100);
/// H.264 cameras send a key frame more often; others may wait for a trigger.
constexpr int handOverLimitMs = 5000;
constexpr int renewalDelayMs = 1000;

Application::RecordSettings currentSettings() {
    return theApplication ? theApplication->recordSettings() : Application::RecordSettings();
}

std::map<CameraKey, CameraHandle> selectedCameras() {
    const std::set<CameraKey> selected = Displays::instance().selectedCameras();
    std::map<CameraKey, CameraHandle> cameras = theApplication->cameraManager()->cameras(false);
    std::erase_if(cameras, [&](const auto& entry) { return !selected.count(entry.first); });
    return cameras;
}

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

/// How many frames a `Record` has of each camera, where that has changed. Its recorder tells so for
/// each frame, more often than any window could show it.
struct RecordingControl::FrameCounts {
    struct Changed {
        std::mutex mutex;
        std::map<CameraKey, std::uint64_t> frames;
    };

    explicit FrameCounts(const Record& record) {
        // It may be telling while another one begins to count: Qt takes no connection apart safely that is
        // being called on another thread. So this one goes with the recorder, which serves one recording.
        FileSink* const recorder = record.sink().get();
        QObject::connect(
            recorder, &FileSink::sigRecordStatus, recorder,
            [changed = changed](CameraKey camera, std::uint64_t frames) {
                const std::lock_guard lock(changed->mutex);
                changed->frames[camera] = frames;
            },
            Qt::DirectConnection);
    }

    const std::shared_ptr<Changed> changed = std::make_shared<Changed>();
};

RecordingControl::RecordingControl(OperationManager& manager, LiveCameras& live)
    : m_manager(manager),
      m_live(live),
      m_formats(currentSettings().FileSinkSettings),
      m_writeOut([this](const Records& records, bool isLast) { onWritten(records, isLast); }) {
    m_tick.setInterval(tickInterval);
    QObject::connect(&m_tick, &QTimer::timeout, &m_tick, [this] { onTick(); });
    reopenFormats();
}

RecordingControl::~RecordingControl() = default;

// Formats

void RecordingControl::followSettings() {
    const QVector<FileSink::Settings> formats = currentSettings().FileSinkSettings;
    if (formats == m_formats)
        return;
    m_formats = formats;
    reopenFormats();
}

void RecordingControl::reopenFormats() {
    m_openFormats.clear();
    for (const FileSink::Settings& format : qAsConst(m_formats)) {
        if (!format.isValid())
            continue;
        try {
            m_openFormats += boost::make_shared<FileSink>(format, Operation::Record);
            DestinationCheck::ask(format.destination);
        } catch (...) {
            announce(Common::Log::Error, Common::currentExceptionText());
        }
    }
    // All at once: one that is gone takes its time to tell.
    for (const auto& format : qAsConst(m_openFormats))
        if (const std::string problem =
                DestinationCheck::await(format->settings().destination, format->format());
            !problem.empty())
            announce(Common::Log::Warning, problem);
    emit m_manager.sigRecordFileSinksCreated();
}

// Starting

bool RecordingControl::isRecording(CameraKey camera) const {
    const bool isRunning = !m_records.empty() || !m_writeOut.isEmpty();
    return isRunning && (camera == 0 || m_cameras.count(camera) > 0);
}

void RecordingControl::start() {
    if (m_openFormats.isEmpty())
        Common::raiseUnlogged("Recording cannot start because no recording formats have been selected");
    if (!Record::checkMemoryLimit(true, nullptr))
        Common::raiseUnlogged("Recording cannot start because the memory limit has been surpassed");
    if (isRecording(0))
        Common::raiseUnlogged("Ostrel is already recording");
    if (m_live.isBusy()) {
        m_live.afterwards([this] { startLater(); });
        return;
    }

    m_cameras = selectedCameras();
    // Armed anew, such a camera begins with a key frame. Nobody's picture stops for one that is at hand.
    std::set<CameraKey> armedAnew = theApplication->cameraManager()->liveCamerasWithDriverFlag();
    std::erase_if(armedAnew,
                  [this](CameraKey key) { return !m_cameras.count(key) || m_live.hasKeyFrame(key); });
    interrupt(armedAnew);
    const Application::RecordSettings settings = currentSettings();
    if (settings.UseMemoryRecording &&
        settings.MemoryOnRecordStop == Application::RecordSettings::KeepForReview)
        warnOfCompression(m_cameras);

    QStringList refusing;
    for (const auto& format : qAsConst(m_openFormats))
        if (m_cameras.size() > 1 && !format->recordsSeveralCameras())
            refusing += format->format();
    const bool isRefused = !refusing.isEmpty();
    const Start start = isRefused ? Start() : createRecords();
    for (const auto& [key, camera] : m_cameras)
        m_relays[key] = boost::make_shared<FrameRelay>();
    take(start.records);
    const auto tellRefusals = [&] {
        for (const std::string& refusal : start.refusals)
            announce(Common::Log::Error, refusal);
    };
    const bool areLive = m_live.start(keysOf(m_cameras), isRecording(0), true);
    // Somebody may have stopped it before the drivers were done: it ends as any other.
    if (!m_writeOut.isEmpty())
        return;
    if (!areLive) {
        tellRefusals();
        giveUpStart();
        return;
    }
    if (isRefused)
        announce(Common::Log::Warning,
                 Common::text("The record format does not support recording with multiple cameras",
                              m_openFormats.size() > 1 ? ": " + refusing.join(", ").toStdString() : ""));
    if (m_records.empty()) {
        tellRefusals();
        m_cameras.clear();
        m_relays.clear();
        // Some may have been interrupted only for the recording.
        m_live.start(Displays::instance().visibleCameras(), false);
        return;
    }
    announceStart();
    attach(keysOf(m_cameras));
    // Not before: a start clears what the status line tells.
    tellRefusals();
    // Some may have been interrupted only for the start.
    m_live.followDisplays(true);
}

void RecordingControl::startLater() {
    try {
        start();
    } catch (...) {
        announce(Common::Log::Error, Common::currentExceptionText());
        m_live.followDisplays(true);
    }
}

void RecordingControl::interrupt(std::set<CameraKey> cameras) {
    std::erase_if(cameras, [this](CameraKey key) { return !m_live.isAcquiring(key); });
    m_live.stop(cameras);
}

RecordingControl::Start RecordingControl::createRecords() {
    Start start;
    const Common::Timestamp startTime = Common::Timestamp::now();
    for (const auto& format : qAsConst(m_openFormats)) {
        try {
            start.records.push_back(createRecord(format, startTime));
        } catch (...) {
            start.refusals.push_back(Common::text("Unable to start recording for format '",
                                                  format->format().toStdString(), "'. ",
                                                  Common::currentExceptionText()));
        }
    }
    return start;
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
        record->sink().get(), &FileSink::sigLeftOut, &m_manager,
        [this, created = boost::weak_ptr<Record>(record)](CameraKey camera, bool isLeftOut) {
            if (std::ranges::find(m_records, created.lock()) != m_records.end() && m_cameras.count(camera))
                m_cameras.at(camera)->setLeftOut(isLeftOut);
        },
        Qt::QueuedConnection);
    return record;
}

/// From now on they are the recording. The first one counts the frames.
void RecordingControl::take(const Records& records) {
    m_records = records;
    m_isInMemory = currentSettings().UseMemoryRecording;
    m_frameCounts = records.empty() ? nullptr : std::make_unique<FrameCounts>(*records.front());
    for (const auto& record : records)
        for (const auto& [key, relay] : m_relays)
            record->attach(key, relay);
}

std::optional<Common::Timestamp> RecordingControl::startTime() const {
    return m_records.empty() ? std::nullopt : std::optional(m_records.front()->startTime());
}

void RecordingControl::announceStart() {
    m_eventCount = 0;
    // Before it is attached, for only then do those cameras deliver every frame that were live already.
    for (const auto& [key, camera] : m_cameras)
        emit m_manager.sigStartOperation(Operation::Record, key);
    m_sinceStart.start();
    m_tick.start();
}

void RecordingControl::giveUpStart() {
    std::string reasons;
    for (const auto& [key, camera] : m_cameras)
        if (!camera->refusal().isEmpty())
            reasons += Common::text(' ', camera->name().toStdString(), ": ", camera->refusal().toStdString());
    const Records records = std::exchange(m_records, {});
    m_relays.clear();
    // Those that did start have done so for a recording.
    interrupt(keysOf(std::exchange(m_cameras, {})));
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

void RecordingControl::attach(const std::set<CameraKey>& cameras) {
    for (const auto& [key, relay] : m_relays)
        if (const auto acquisition = m_live.acquisition(key); acquisition && cameras.count(key) > 0)
            relay->follow(acquisition);
}

// While it runs

void RecordingControl::togglePause(const std::set<CameraKey>& cameras) {
    std::set<CameraKey> toggled;
    for (const auto& record : m_records)
        toggled.merge(record->togglePause(cameras));
    for (const CameraKey key : toggled)
        emit m_manager.sigPauseRecord(key, !m_cameras.at(key)->state().isPaused());
}

void RecordingControl::addEvent() {
    const Common::Timestamp time = Common::Timestamp::now();
    // It belongs to these, whatever ends or begins while its name is typed.
    Records records = m_records;
    // A camera may still be on its way from one to the next.
    records.insert(records.end(), m_former.begin(), m_former.end());
    if (records.empty())
        return;
    // Nobody types two names at once.
    if (!theApplication->settings().UseNamedEvents || m_writeOut.isHeldBack()) {
        addEvent(records, time, {});
        return;
    }
    m_writeOut.holdBack(records);
    if (const auto name =
            Questions::instance().enterText("Add New Event", "Please enter a name for this event", ""))
        addEvent(records, time, *name);
    m_writeOut.letGo();
}

void RecordingControl::addEvent(const Records& records, Common::Timestamp time, const QString& name) {
    bool isAdded = false;
    for (const auto& record : records)
        isAdded |= record->addEventMarker(time.ticks(), name);
    if (!isAdded) {
        announce(Common::Log::Warning, "The event marker can't be stored in the recording.");
        return;
    }
    m_eventCount += !m_records.empty() && records.front() == m_records.front();
    emit m_manager.sigNewEvent(name, time);
}

void RecordingControl::onTick() {
    showFrameCounts();
    if (m_handOver.isValid() &&
        (m_handOver.hasExpired(handOverLimitMs) ||
         std::ranges::all_of(m_relays, [](const auto& relay) { return relay.second->isSucceeded(); })))
        endHandOver();
    const Application::RecordSettings settings = currentSettings();
    if (m_records.empty() || settings.RecordDurationSeconds == 0 ||
        quint64(m_sinceStart.elapsed()) / 1000 < settings.RecordDurationSeconds)
        return;
    if (!settings.AutoRestartRecording)
        stop(false);
    else if (!m_handOver.isValid() && (!m_refused.isValid() || m_refused.hasExpired(renewalDelayMs)))
        renew();
}

// The next recording by itself

/// Nobody may be there to begin it again: the running one goes on until the next one does.
void RecordingControl::renew() {
    const Start next = Record::checkMemoryLimit(true, nullptr)
                           ? createRecords()
                           : Start{{}, {"The memory limit has been surpassed."}};
    const auto tellRefusals = [&] {
        for (const std::string& refusal : next.refusals)
            announce(Common::Log::Error, refusal);
    };
    if (next.records.empty()) {
        if (!m_refused.isValid())
            tellRefusals();
        m_refused.start();
        return;
    }
    m_refused.invalidate();

    std::set<CameraKey> paused;
    for (const auto& [key, camera] : m_cameras)
        if (camera->state().isPaused())
            paused.insert(key);
    m_former = m_records;
    for (const auto& [key, relay] : m_relays)
        relay->gatherSuccessors();
    showFrameCounts();
    take(next.records);
    for (const auto& record : m_records)
        record->togglePause(paused);
    for (const auto& [key, relay] : m_relays)
        relay->letThemSucceed();
    m_handOver.start();

    announceStart();
    tellRefusals();
}

void RecordingControl::endHandOver() {
    m_handOver.invalidate();
    for (const auto& [key, relay] : m_relays)
        relay->endSuccession();
    for (const auto& record : m_former)
        record->stop(false);
    m_writeOut.add(std::exchange(m_former, {}));
}

void RecordingControl::showFrameCounts() {
    if (!m_frameCounts)
        return;
    std::map<CameraKey, std::uint64_t> counts;
    {
        const std::lock_guard lock(m_frameCounts->changed->mutex);
        counts.swap(m_frameCounts->changed->frames);
    }
    for (const auto& [camera, frames] : counts)
        for (CameraDisplay* const display : Displays::instance().displaysOf(camera))
            display->onRecordStatus(camera, frames);
}

// Ending

void RecordingControl::stop(bool abort) {
    if (!m_records.empty()) {
        emit m_manager.sigStopOperation(Operation::StoppingRecord, 0);
        if (m_handOver.isValid())
            endHandOver();
        for (const auto& record : m_records)
            record->stop(abort);
        m_writeOut.addLast(std::exchange(m_records, {}), backlog());
    }
    if (abort)
        m_writeOut.giveUp();
}

/// Why there may be frames left to write.
QString RecordingControl::backlog() const {
    if (m_isInMemory)
        return "Writing out frames stored in memory to disk.";
    const QString cameras = m_cameras.size() == 1 ? m_cameras.begin()->second->name()
                                                  : QStringLiteral("%1 cameras").arg(m_cameras.size());
    return QStringLiteral("Destination disk speed exceeded during recording.  Writing out frames that "
                          "were cached to memory to the recording format for %1.\nTo prevent this from "
                          "occurring, switch to a destination drive that has a higher write speed or "
                          "decrease speed of the cameras being recorded.")
        .arg(cameras);
}

/// One that can't begin costs the others nothing. One that has begun ends all: what it lacks may be
/// what the user relies on.
void RecordingControl::onFailure(const boost::shared_ptr<Record>& record) {
    if (std::find(m_records.begin(), m_records.end(), record) == m_records.end())
        return;
    const bool goesOn =
        record->failedToBegin() && std::any_of(m_records.begin(), m_records.end(),
                                               [](const auto& other) { return !other->hasFailed(); });
    if (!goesOn)
        m_manager.stop(true);
    else if (record == m_records.front())
        for (const auto& other : m_records)
            if (!other->hasFailed()) {
                m_frameCounts = std::make_unique<FrameCounts>(*other);
                break;
            }
}

void RecordingControl::onWritten(const Records& records, bool isLast) {
    if (isLast)
        finish(records);
    else if (const QString folder = handOverRecording(records, false).folder; !folder.isEmpty())
        emit m_manager.sigRecordingSaved(folder);
}

void RecordingControl::finish(const Records& records) {
    m_tick.stop();
    m_refused.invalidate();
    const std::set<CameraKey> cameras = keysOf(std::exchange(m_cameras, {}));
    m_relays.clear();
    showFrameCounts();
    m_frameCounts.reset();
    for (const CameraKey key : cameras)
        emit m_manager.sigStopOperation(Operation::Record, key);

    const bool isKept = keptInMemory(records) != nullptr;
    if (!isKept)
        m_live.followDisplays(false);
    const HandedOver result = handOverRecording(records, true, m_writeOut.lost());
    const bool isWhole =
        std::ranges::none_of(records, [](const auto& record) { return record->isIncomplete(); });
    const bool wantsReview = isKept || (isWhole && currentSettings().OpenForReview);
    if (wantsReview && !result.canBeReviewed && !result.folder.isEmpty())
        announce(Common::Log::Warning,
                 Common::text("The recording isn't opened for review: only \"",
                              ExportFilterManager::nativeFormatName().toStdString(), "\" can be."));
    if (!result.folder.isEmpty())
        emit m_manager.sigRecordingSaved(result.folder);
    if (wantsReview && result.canBeReviewed && theApplication)
        theApplication->setPerspective(Application::ReviewPerspective, false);
}

} // namespace Ostrel
