/*
 * Takes frames from the threads that deliver them and shows them in the picture and the histogram
 * on the main thread. `notifyFrame` sends a frame through the decoder or straight to the display
 * queue, a queued signal wakes the main thread, and `onFrameReady` takes the frame out, filters
 * it, and has it converted and displayed. Frames chosen from a recording come in through
 * `setFrame` and bypass the queue. Showing the window connects its signals, opens the queue and
 * registers it for frames, and hiding it undoes this, unless it was only minimized and the decoder
 * still needs frames. Starting and stopping operations resets the times, rates and counts that the
 * bars show.
 */
#include "application/cameras/camera_window.h"

#include "application/cameras/camera_window_impl.h"
#include "application/cameras/video_area.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/widgets/help_filter.h"
#include "common/common_qt/qt_helper.h"

#include <QShowEvent>

#include <algorithm>

// The part of the camera window that receives and shows frames.

namespace Ostrel {

CameraWindow::CameraWindow(CameraKey key, VideoArea* area) : QFrame(area) {
    // Without an explicit `hide()`, Qt would show this child together with its parent.
    hide();
    HelpFilter::addHelp(this, "Camera Window");
    // The style sheets set in `Impl::updateFrame` select the window by this name.
    setObjectName("cameraWindow");
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setFocusPolicy(Qt::StrongFocus);
    setContextMenuPolicy(Qt::ActionsContextMenu);
    m_impl.reset(new Impl(*this, *area, theApplication->cameraManager()->camera(key)));
    // Queued, because the signal may come from another thread, while the widgets may only be
    // touched on the main one.
    connect(
        this, &CameraWindow::sigFrameReady, this, [this] { m_impl->onFrameReady(); }, Qt::QueuedConnection);
    connect(
        this, &CameraWindow::sigDecoded, this,
        [this](const Common::FrameHandle& picture) { m_impl->onDecoded(picture); }, Qt::QueuedConnection);
    m_impl->lateRefresh.setSingleShot(true);
    connect(&m_impl->lateRefresh, &QTimer::timeout, this, [this] { m_impl->refreshBars(); });
}

CameraWindow::~CameraWindow() {
    // Qt hides the widget when it is deleted, but no longer calls this class's `hideEvent`.
    m_impl->stopFrames();
}

CameraKey CameraWindow::cameraKey() const {
    return m_impl->key;
}

CameraView& CameraWindow::view() const {
    return *m_impl->view;
}

std::optional<Common::Timestamp> CameraWindow::displayedTimestamp() const {
    const Common::FrameHandle frame = m_impl->view->currentFrame();
    return frame ? std::optional(frame->getTimestamp()) : std::nullopt;
}

// Signals

void CameraWindow::connectSignals() {
    Connections& connections = m_impl->connections;
    // After a minimized window kept its connections in `hideEvent`, `showEvent` gets here again.
    // Connecting twice would run each slot twice.
    if (!connections.isEmpty())
        return;
    const Camera* camera = m_impl->camera.get();
    const auto refreshBars = [this] { m_impl->refreshBars(); };
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->updateFrame(); });
    connections += connect(theApplication.get(), &Application::sigSettingsChanged, this, refreshBars);
    connections += connect(camera, &Camera::sigChanged, this, [this] { m_impl->onCameraChanged(); });
    // Queued, so the bars are refreshed from the event loop, after the code that changed the state
    // has returned.
    connections += connect(camera, &Camera::sigStateChanged, this, refreshBars, Qt::QueuedConnection);
    connections += connect(camera, &Camera::sigStatusChanged, this, refreshBars, Qt::QueuedConnection);
    connections += connect(
        camera, &Camera::sigStatusChanged, this, [this] { m_impl->showMissingFrameReason(); },
        Qt::QueuedConnection);
    connections += connect(camera, &Camera::sigLiveSettingsChanged, this, refreshBars, Qt::QueuedConnection);
    connections += connect(
        camera, &Camera::sigConversionChanged, this,
        [this](const Common::Conversion::Sequence& conversion) { m_impl->onConversionChanged(conversion); });
    connections += connect(camera, &Camera::sigSelectionChanged, this, [this] { m_impl->updateFrame(); });
}

void CameraWindow::disconnectSignals() {
    m_impl->connections.clear();
}

void CameraWindow::showEvent(QShowEvent* event) {
    QFrame::showEvent(event);
    connectSignals();
    // While the window was hidden, it received no signals.
    m_impl->onCameraChanged();
    m_impl->updateFrame();
    if (theApplication->isRecordPerspective())
        clearDisplay(false);
    m_impl->displayRate.reset();
    // Only the top-level window gets the event for being minimized or restored, so it is watched
    // from here. Installing the same filter again doesn't make it run twice.
    window()->installEventFilter(this);
    // Open the queue before registering, so that frames delivered right after that don't find it
    // blocked.
    m_impl->setTakesFrames(true);
    theApplication->operationManager()->addFrameListener(m_impl->key, this);
}

void CameraWindow::hideEvent(QHideEvent* event) {
    QFrame::hideEvent(event);
    // The window was minimized: keep receiving frames, because the decoder needs them to decode later ones.
    if (event->spontaneous() && m_impl->decoder.isNeeded())
        return;
    m_impl->stopFrames();
    disconnectSignals();
}

bool CameraWindow::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::WindowStateChange)
        m_impl->updateSeen();
    return QFrame::eventFilter(object, event);
}

// Also called by the destructor, possibly when the application or its operation manager no longer
// exists. The decoder is cleared last, because `notifyFrame` could fill it again as long as the
// window is registered.
void CameraWindow::Impl::stopFrames() {
    setTakesFrames(false);
    if (theApplication && theApplication->operationManager())
        theApplication->operationManager()->removeFrameListener(key, &window);
    decoder.clear();
}

void CameraWindow::Impl::setTakesFrames(bool takes) {
    takesFrames = takes;
    takes ? queue.unblock() : queue.block();
    updateSeen();
}

// In a minimized window that still feeds its decoder, `takesFrames` stays true, and only the
// window state tells the decoder that nobody sees the pictures.
void CameraWindow::Impl::updateSeen() {
    decoder.setSeen(takesFrames && !window.window()->isMinimized());
}

void CameraWindow::Impl::onCameraChanged() {
    window.setToolTip(CommonQt::plainToolTip(camera->name()));
    showMissingFrameReason();
    refreshConversion();
    refreshBars();
}

void CameraWindow::Impl::onConversionChanged(const Common::Conversion::Sequence& steps) {
    refreshConversion();
    if (theApplication->isReviewPerspective())
        theApplication->operationManager()->notifyReviewConversionSequenceChanged(key, steps);
}

// Splits the camera's conversion in two: the decoder performs the decoding steps, and `showFrame`
// applies the others to what comes out of it.
void CameraWindow::Impl::refreshConversion() {
    const SplitConversion steps(camera->conversion());
    decoder.setSteps(steps.decoding);
    conversion.refresh(steps.others);
}

// Frames

bool CameraWindow::notifyFrame(CameraFrame::Handle frame) {
    // Exported frames needn't be decoded, because `onFrameReady` only uses their numbers to show
    // the progress.
    const bool isDecoded = frame->source() != CameraFrame::Export && m_impl->decoder.isNeeded();
    return isDecoded ? m_impl->decoder.add(frame) : m_impl->offer(frame);
}

// Called for frames that need no decoding and, by the decoder, for finished pictures. The result
// tells the caller whether the queue took the frame.
bool CameraWindow::Impl::offer(const CameraFrame::Handle& frame) {
    const DisplayQueue::OfferResult result = queue.offer(frame);
    if (result.wakesUp)
        emit window.sigFrameReady({});
    return result.isTaken;
}

void CameraWindow::Impl::onFrameReady() {
    bool moreToCome = false;
    // Takes one frame per signal. If others wait, it emits the queued signal again, so that the
    // event loop can handle other events in between.
    const CameraFrame::Handle frame = queue.take(&moreToCome);
    if (moreToCome)
        emit window.sigFrameReady({});
    const OperationManager* operations = theApplication ? theApplication->operationManager() : nullptr;
    if (!frame || !operations || !window.isVisible())
        return;
    if (frame->source() == CameraFrame::Export) {
        showExportProgress(frame->frame()->getFrameNumber());
        return;
    }
    // A review frame may still have been waiting in the queue when the review ended.
    if (frame->source() == CameraFrame::Review && !operations->isReviewing(0))
        return;
    // Skip this live frame, because the picture isn't visible, and newer frames will follow.
    if (frame->source() == CameraFrame::Live && window.window()->isMinimized())
        return;
    if (!showFrame(frame->frame(), false))
        return;
    // Use the start of the recording, so that all windows show times relative to the same moment.
    if (!recordingStart)
        recordingStart = operations->recordingStart().value_or(frame->frame()->getTimestamp());
    displayRate.countFrame();
    // Limits how often frames refresh the bars. With a frame every 40 ms, the one 40 ms after a
    // refresh starts the timer with 460 ms, and the following ones leave it running. After about
    // 500 ms, the timer or a frame refreshes the bars, and `refreshBars` stops the timer and
    // starts measuring anew.
    constexpr int refreshInterval = 500;
    if (!sinceRefresh.isValid() || sinceRefresh.hasExpired(refreshInterval))
        refreshBars();
    else if (!lateRefresh.isActive())
        // Refresh the bars later, because this may have been the last frame for a while.
        lateRefresh.start(std::max(0, refreshInterval - int(sinceRefresh.elapsed())));
}

bool CameraWindow::Impl::showFrame(const Common::FrameHandle& frame, bool force) {
    const Common::Timestamp time = frame->getTimestamp();
    if (!force && lastTime == time)
        return false;
    // Remembered before the conversion, so a frame that can't be converted isn't tried again when
    // it comes a second time, unless `force` is set.
    lastTime = time;
    // As long as no start is known, the frame's own time serves as the start.
    const Common::FrameHandle converted = conversion.convert(frame, recordingStart.value_or(time));
    if (!converted)
        return false;
    emit window.sigFrameReceived(key, converted, Operation::None);
    display(converted);
    return true;
}

void CameraWindow::Impl::display(const Common::FrameHandle& frame) {
    view->setFrame(frame);
    histogram->setFrame(frame);
}

void CameraWindow::Impl::setMessage(const QString& text) {
    view->setMessage(text);
    histogram->setMessage(text);
}

void CameraWindow::Impl::showMissingFrameReason() {
    // During an export, the message shows the progress and must not be replaced.
    if (!isExporting)
        setMessage(camera->startError().isEmpty() ? "No Frame Available" : camera->startError());
}

void CameraWindow::setFrame(const Common::FrameHandle& frame, bool force) {
    // Whatever was being decoded is now outdated, and `onDecoded` will ignore its picture.
    m_impl->frameBeingDecoded.reset();
    if (frame && m_impl->decoder.isNeeded()) {
        m_impl->frameBeingDecoded = frame;
        // `force` isn't needed here, because `onDecoded` always forces the picture.
        m_impl->decoder.choose(frame);
    } else if (frame) {
        m_impl->showFrame(frame, force);
    } else {
        m_impl->display({});
        // Forget the time, so that the same frame can be shown again without `force`.
        m_impl->lastTime.reset();
        m_impl->framesRecorded.reset();
    }
    m_impl->refreshBars();
}

void CameraWindow::Impl::onDecoded(const Common::FrameHandle& picture) {
    // If the user chose frame A and then B, A's picture may still arrive. Its time differs from
    // B's, so it is dropped, and B remains expected.
    if (!frameBeingDecoded || frameBeingDecoded->getTimestamp() != picture->getTimestamp())
        return;
    frameBeingDecoded.reset();
    showFrame(picture, true);
    refreshBars();
}

void CameraWindow::clearDisplay(bool resetView) {
    m_impl->display({});
    if (resetView)
        m_impl->view->resetScrollPosition();
    m_impl->refreshBars();
}

bool CameraWindow::isShown() const {
    return isVisible();
}

void CameraWindow::blockFrames() {
    // The window stays registered. The queue opens again when an operation starts for this camera
    // or when the window is shown again.
    m_impl->setTakesFrames(false);
}

void CameraWindow::onRecordStatus(CameraKey camera, std::uint64_t frames) {
    // Only stores the count. It appears with the next refresh of the bars.
    if (isVisible() && camera == m_impl->key)
        m_impl->framesRecorded = frames;
}

// The recording under review

void CameraWindow::setActiveRecording(const RecordingKey& recording) {
    // Reset both first, so that an empty key or a recording without information leaves nothing of
    // the previous one.
    m_impl->recording.reset();
    m_impl->recordingStart.reset();
    if (!recording.isEmpty())
        m_impl->recording = theApplication->recordingsManager()->recordingInfo(recording);
    if (m_impl->recording)
        m_impl->recordingStart = m_impl->recording->start;
    m_impl->refreshBars();
}

// Operations

void CameraWindow::onStartOperation(Operation operation, CameraKey camera) {
    if (camera != m_impl->key)
        return;
    m_impl->conversion.restart();
    // Undoes `blockFrames`. A hidden window stays blocked until `showEvent`.
    if (isVisible())
        m_impl->setTakesFrames(true);
    switch (operation) {
    case Operation::Live:
        // Otherwise, a first live frame with the same time as the last one shown would be ignored.
        m_impl->lastTime.reset();
        m_impl->recordingStart.reset();
        m_impl->displayRate.reset();
        break;
    case Operation::Record:
        m_impl->framesRecorded = 0;
        // Show times relative to the start of this recording.
        m_impl->recordingStart.reset();
        break;
    case Operation::Review:
        m_impl->displayRate.reset();
        break;
    case Operation::Export:
        m_impl->startExport();
        break;
    default:
        break;
    }
    m_impl->updateBars();
}

void CameraWindow::onStopOperation(Operation operation, CameraKey camera) {
    // The stop of this camera alone doesn't end the export display. That takes the call with
    // camera 0.
    if (operation == Operation::Export && camera == 0)
        m_impl->endExport();
    if (theApplication->operationManager()->isIdle(0))
        m_impl->displayRate.reset();
    if (camera == m_impl->key) {
        if (operation == Operation::Record)
            m_impl->framesRecorded.reset();
        // Go back to the start of the open recording. If there is none, the next frame shown from
        // the queue sets a new start.
        m_impl->recordingStart.reset();
        if (m_impl->recording)
            m_impl->recordingStart = m_impl->recording->start;
    }
    m_impl->updateBars();
}

void CameraWindow::Impl::startExport() {
    isExporting = true;
    // Keep the picture before it is cleared, because `endExport` puts it back.
    frameBeforeExport = view->currentFrame();
    display({});
    setMessage("Preparing to export");
}

void CameraWindow::Impl::showExportProgress(std::uint64_t frameNumber) {
    if (!isExporting)
        return;
    std::uint64_t first = 0, last = 0;
    theApplication->operationManager()->exportProgress(key, &first, &last);
    // Converted to double before subtracting, because unsigned numbers would wrap around if the
    // frame came before `first`. With `first` 100, `last` 299 and frame 149, 50 of 200 frames are
    // done, which gives 25.0%. An empty range counts as complete.
    const double done = double(frameNumber) + 1 - double(first), all = double(last) + 1 - double(first);
    const double percent = std::clamp(all > 0 ? done * 100 / all : 100, 0.0, 100.0);
    setMessage(percent < 100 ? QString("Export in progress ... %1%").arg(percent, 0, 'f', 1)
                             : "Export complete!");
}

void CameraWindow::Impl::endExport() {
    // Clears the flag first, because `showMissingFrameReason` does nothing during an export. A
    // stop without an export changes nothing.
    if (!std::exchange(isExporting, false))
        return;
    showMissingFrameReason();
    display(std::exchange(frameBeforeExport, {}));
}

} // namespace Ostrel
