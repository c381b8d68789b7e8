/*
 * Passes each request to the object that does the work, and adds the rules that concern several
 * operations at once. `Impl` holds the four objects and links them: when live cameras start, the
 * recording is attached to them. Stopping only begins here, so `canClose` and `finish` process
 * events until the recording and the export have really ended. Slots can therefore run, and call
 * this class again, in the middle of these two functions.
 */
#include "application/engine/operation_manager.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/cameras/live_cameras.h"
#include "application/engine/displays.h"
#include "application/engine/export/export_control.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/recording/recording_control.h"
#include "application/engine/review/review_control.h"

#include <QCoreApplication>

namespace Ostrel {

namespace {

/// Processes events until `condition` returns true.
template <typename Condition>
void processEventsUntil(Condition condition) {
    // The condition is tested before each wait. The wait itself ends only with an event for this
    // thread, so whatever makes the condition true must also cause one.
    while (!condition())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

} // namespace

struct OperationManager::Impl {
    explicit Impl(OperationManager& manager)
        : live(manager), recording(manager, live), review(manager), exports(manager) {
        // Cameras can start while a recording is already running, for example after a suspension,
        // so the recording learns about them here.
        live.setStartCallback([this](const auto& started) { recording.attach(started); });
    }

    // The order matters: `recording` receives a reference to `live`, so `live` must be constructed
    // before it and destroyed after it.
    LiveCameras live;
    RecordingControl recording;
    ReviewControl review;
    ExportControl exports;
    bool isConnected = false;

    template <typename Action>
    void forEachSource(CameraKey camera, Action action) {
        // The list holds copies of the shared pointers, so a source stays alive while `action`
        // runs on it. Operations that the camera isn't part of yield null and are skipped.
        for (const boost::shared_ptr<FrameSource>& source :
             {live.acquisition(camera), review.playback(camera),
              boost::shared_ptr<FrameSource>(exports.source(camera))})
            if (source)
                action(*source);
    }
};

OperationManager::OperationManager() {
    if (theApplication)
        theApplication->showSplashMessage("Initializing operation manager", 0);
    // `m_impl` is still null while the constructor of `Impl` runs. The four objects receive the
    // manager there, but must not call its functions until later.
    m_impl = std::make_unique<Impl>(*this);
}

OperationManager::~OperationManager() {
    // Must run while `m_impl` still exists, because the events that are processed meanwhile may
    // lead back to this object.
    finish();
}

void OperationManager::connectSignals() {
    // A second set of connections would run each update twice per signal.
    if (std::exchange(m_impl->isConnected, true))
        return;
    // Displays, perspectives and the camera map all influence which cameras have to be live, so
    // they share one reaction. A change of the settings goes to the recording formats instead.
    const auto updateAcquisitions = [this] { m_impl->live.updateAcquisitions(false); };
    connect(theApplication.get(), &Application::sigSettingsChanged, this,
            [this] { m_impl->recording.updateFormats(); });
    connect(theApplication.get(), &Application::sigPerspectiveChanged, this, updateAcquisitions);
    connect(theApplication->cameraManager(), &CameraManager::sigCameraMapChanged, this, updateAcquisitions);
    connect(&Displays::instance(), &Displays::sigVisibleCamerasChanged, this, updateAcquisitions);
}

// State

bool OperationManager::isAcquiring(CameraKey camera) const {
    return m_impl->live.isAcquiring(camera);
}

bool OperationManager::isRecording(CameraKey camera) const {
    return m_impl->recording.isRecording(camera);
}

bool OperationManager::isRecordingOrWaiting() const {
    return m_impl->recording.isRecordingOrWaiting();
}

bool OperationManager::isReviewing(CameraKey camera) const {
    return m_impl->review.isReviewing(camera);
}

bool OperationManager::isExporting(CameraKey camera) const {
    return m_impl->exports.isExporting(camera);
}

bool OperationManager::isIdle(CameraKey camera) const {
    // With key 0, this is true only if no camera is doing any of the four.
    return !isAcquiring(camera) && !isRecording(camera) && !isReviewing(camera) && !isExporting(camera);
}

void OperationManager::stop(bool alsoAcquisition) {
    if (alsoAcquisition)
        m_impl->live.stop(m_impl->live.acquiring());
    // A review that plays during a recording is left running, so this call then ends only the
    // recording.
    if (!isRecording(0))
        m_impl->review.stopAll();
    // Call this even if nothing is being recorded, because the next recording may be waiting for its drive.
    m_impl->recording.stop(false);
}

bool OperationManager::canClose(bool ask) {
    Questions& questions = Questions::instance();
    const QString title = QCoreApplication::applicationName();
    const auto mayEnd = [&](bool canStop, const QString& state, const QString& operation,
                            const QString& gerund) {
        // Without `canStop` there is no question: the user sees a message, and the result is
        // false.
        if (canStop)
            return questions.ask(title,
                                 state + "\n\nAre you sure you want to stop " + operation +
                                     " and close the application?",
                                 true);
        questions.warn(title, state + "\n\nPlease stop " + gerund + " before continuing.");
        return false;
    };
    if (isExporting(0)) {
        // While files are being opened, the export can't be stopped from here, so even with `ask`
        // the user only gets the message.
        const bool canStop = ask && !m_impl->exports.isOpeningFiles();
        if (!mayEnd(canStop, "The application is exporting a recording!", "this operation", "exporting"))
            return false;
        // This isn't undone by a later refusal. A user who agrees to stop the export, but then
        // wants to keep recording, has lost the export although the program stays open.
        stopExport();
        // Wait for the end of the export, because it may be reading the recording that the user is asked
        // about next.
        processEventsUntil([this] { return !isExporting(0); });
    }
    if (isRecording(0)) {
        if (!mayEnd(ask, "The application is still recording!", "recording", "recording"))
            return false;
        // Stop the recording now. If it stays in memory, the user is then asked about that, too.
        stop(false);
        // `stop` returns early, and the check of the memory recording below needs the finished
        // state.
        processEventsUntil([this] { return !isRecording(0); });
    }
    RecordingsManager& recordings = *theApplication->recordingsManager();
    // The remaining decision is about a recording in memory, which would be gone after closing.
    // With `ask`, the recordings manager settles it and its answer is final. Otherwise an active
    // memory recording simply prevents closing.
    if (ask)
        return recordings.closeMemoryRecording();
    if (recordings.activeRecordingKey() != MEMORY_RECORDING_KEY)
        return true;
    questions.warn(title, "The active recording is stored in memory! Please clear the active memory "
                          "recording before continuing.");
    return false;
}

void OperationManager::finish() {
    m_impl->live.close();
    // A separate call, because `stop` doesn't touch exports.
    stopExport();
    stop(true);
    processEventsUntil([this] { return !isRecording(0) && !isExporting(0); });
}

// Live acquisition

std::shared_ptr<void> OperationManager::suspendAcquisition(const std::set<CameraKey>& cameras) {
    // The caller sees only `void`, but the shared pointer remembers the real type. Its last copy
    // therefore runs the destructor of `Suspension`, which ends the suspension.
    return std::make_shared<LiveCameras::Suspension>(m_impl->live, cameras);
}

void OperationManager::addFrameListener(CameraKey camera, NotifyCameraFrame* receiver) {
    // Reaches only sources that exist now. The receiver isn't remembered for operations that start
    // later.
    m_impl->forEachSource(camera, [&](FrameSource& source) { source.addFrameListener(receiver); });
}

void OperationManager::removeFrameListener(CameraKey camera, NotifyCameraFrame* receiver) {
    // Tells `live` itself as well, even if the camera has no acquisition that the loop below could
    // reach.
    m_impl->live.removeFrameListener(camera, receiver);
    m_impl->forEachSource(camera, [&](FrameSource& source) { source.removeFrameListener(receiver); });
}

// Recording

void OperationManager::startRecording() {
    m_impl->recording.start();
}

void OperationManager::togglePause(const std::set<CameraKey>& cameras) {
    m_impl->recording.togglePause(cameras);
}

void OperationManager::addEvent() {
    m_impl->recording.addEvent();
}

void OperationManager::stopWaitingForEventName() {
    m_impl->recording.stopWaitingForEventName();
}

int OperationManager::eventCount() const {
    return m_impl->recording.eventCount();
}

std::optional<Common::Timestamp> OperationManager::recordingStart() const {
    return m_impl->recording.startTime();
}

bool OperationManager::recordingSupportsEventMarkers() const {
    // Only the first format decides. If two are open and just the second supports markers, the
    // result is false.
    const auto& formats = m_impl->recording.formats().open();
    return !formats.isEmpty() && formats.front()->supportsEventMarkers();
}

boost::shared_ptr<FileSink> OperationManager::recordFileSink(const QString& format) const {
    const auto& formats = m_impl->recording.formats().open();
    // Searches the sinks that are open for the settings, not those that write a running recording.
    const auto found =
        std::ranges::find_if(formats, [&](const auto& open) { return open->format() == format; });
    return found == formats.end() ? nullptr : *found;
}

void OperationManager::clearRecordFileSinks() {
    m_impl->recording.formats().close();
}

// Review

void OperationManager::startReview(bool applyStartFromBeginning) {
    m_impl->review.start(applyStartFromBeginning);
}

void OperationManager::notifyReviewConversionSequenceChanged(CameraKey camera,
                                                             const Common::Conversion::Sequence& conversion) {
    // Nothing is stored here: the change only goes to the connected slots.
    emit sigReviewConversionSequenceChanged(camera, conversion);
}

// Export

void OperationManager::startExport(const ExportSettingsHandle& request) {
    m_impl->exports.start(request);
}

void OperationManager::stopExport() {
    // Only begins the cancellation. Use `isExporting` to find out when it is complete.
    m_impl->exports.stop();
}

void OperationManager::exportProgress(CameraKey camera, std::uint64_t* first, std::uint64_t* last) const {
    m_impl->exports.frameRange(camera, first, last);
}

bool OperationManager::exportFailed() const {
    return m_impl->exports.hasFailed();
}

bool OperationManager::exportCanceled() const {
    return m_impl->exports.isCanceled();
}

} // namespace Ostrel
