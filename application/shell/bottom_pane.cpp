/*
 * Turns the buttons and keys into calls of the OperationManager, and shows the result on two
 * stacked pages, one for each perspective. No button sets its own state: updateControls() derives
 * it from what the operation manager, the perspective and the cameras report, after clicks and
 * after the engine's signals. Impl::isRecording follows the queued start and stop signals instead,
 * so it can differ for a while from what the operation manager says. The engine's signals are
 * connected by connectSignals(), whereas the buttons and keys are connected from construction on.
 */
#include "application/shell/bottom_pane.h"

#include "application/engine/cameras/camera_manager.h"
#include "application/engine/displays.h"
#include "application/engine/library/recordings_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/pellix_button.h"
#include "application/shell/record_page.h"
#include "application/shell/review_page.h"
#include "application/shell/window_manager.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"
#include "application/widgets/window_keys.h"

#include <QHBoxLayout>
#include <QStackedWidget>

namespace Ostrel {

namespace {

/// Runs `action`, and reports exceptions to the user.
void run(void (*action)(OperationManager& operations)) {
    const WaitCursor wait;
    try {
        action(*theApplication->operationManager());
    } catch (...) {
        // Exceptions have to end here, because `run` is called from slots, and Qt doesn't support
        // exceptions that leave a slot.
        showMessage(Common::Log::Error, Common::currentExceptionText());
    }
}

} // namespace

// The raw pointers refer to widgets that belong to Qt's parent-child tree, so Impl doesn't delete
// them. Impl is destroyed before these widgets, because the QWidget base destructor deletes the
// children after m_impl is gone.
struct BottomPane::Impl {
    Impl(BottomPane& owner, VideoWindow& itsWindow) : pane(owner), window(itsWindow) {}

    BottomPane& pane;
    VideoWindow& window;
    PellixButton* record = nullptr;
    PellixButton* pause = nullptr;
    PellixButton* review = nullptr;
    PellixButton* stop = nullptr;
    QStackedWidget* pages = nullptr;
    RecordPage* recordPage = nullptr;
    ReviewPage* reviewPage = nullptr;
    // While this is false, updateControls() disables Record, Pause and Review, but not Stop, so a
    // running operation can still be ended.
    bool arePicturesShown = true;
    /// True from the start of a recording until it is stopped. Its last frames may still be written after
    /// that.
    bool isRecording = false;
    // Also tells connectSignals() whether it has already run.
    Connections connections;

    QWidget* buildButtons();
    void showPerspective();
    void updateRecordState();
    void onStartOperation(Operation operation);
    void onStopOperation(Operation operation);
    void addEvent();
};

// `window` must not be null, because Impl keeps a reference to it. The buttons and both pages must
// exist before showPerspective() is called, because it uses them and ends in updateControls().
// That call also needs the application's managers.
BottomPane::BottomPane(VideoWindow* window) : m_impl(new Impl(*this, *window)) {
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
    auto* strip = new QWidget;
    strip->setFixedHeight(130);
    auto* row = new QHBoxLayout(strip);
    row->setAlignment(Qt::AlignTop);
    row->setContentsMargins(2, 2, 2, 2);
    row->setSpacing(2);
    row->addWidget(m_impl->buildButtons());
    row->addWidget(m_impl->pages = new QStackedWidget);
    m_impl->pages->addWidget(m_impl->recordPage = new RecordPage(window));
    m_impl->pages->addWidget(m_impl->reviewPage = new ReviewPage(window));
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(strip);

    connect(m_impl->recordPage, &RecordPage::sigAddEvent, this,
            [] { run([](OperationManager& operations) { operations.addEvent(); }); });
    // These keys work in both perspectives. In the record perspective, Impl::addEvent() emits the
    // page's signal that is connected above. With auto-repeat, holding the keys down would add one
    // event after another.
    onKeys("Ctrl+E", window, this, [this] { m_impl->addEvent(); })->setAutoRepeat(false);
    m_impl->showPerspective();
}

BottomPane::~BottomPane() = default;

QWidget* BottomPane::Impl::buildButtons() {
    auto* box = new QWidget;
    box->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto* layout = new QHBoxLayout(box);
    layout->setAlignment(Qt::AlignCenter);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    const auto add = [&](const QString& icon, const QString& toolTip, const QString& keys, bool checkable,
                         auto clicked) {
        auto* button = new PellixButton(icon, toolTip, 126, checkable);
        // Otherwise, holding the keys down would toggle "Pause" repeatedly.
        addKeys(keys, &window, button)->setAutoRepeat(false);
        // A click on a checkable button toggles its check mark before this slot runs.
        // updateControls() then sets the mark to the real state. As `run` catches exceptions, this
        // also happens if the action has failed.
        connect(button, &QPushButton::clicked, &pane, [this, clicked] {
            clicked();
            pane.updateControls();
        });
        layout->addWidget(button);
        return button;
    };
    record = add("record.ico", "Record Selected Cameras", "Ctrl+R", false,
                 [] { run([](OperationManager& operations) { operations.startRecording(); }); });
    pause = add("pause.ico", "Pause/Resume", "Ctrl+T", true, [] {
        run([](OperationManager& operations) {
            operations.togglePause(Displays::instance().selectedCameras());
        });
    });
    review = add("review.ico", "Review", "Ctrl+P", false,
                 [] { run([](OperationManager& operations) { operations.startReview(true); }); });
    stop = add("stop.ico", "Stop", "Ctrl+S", false,
               [] { run([](OperationManager& operations) { operations.stop(false); }); });
    return box;
}

// A second call does nothing until disconnectSignals() has emptied the list. Otherwise, each slot
// would run twice for one signal.
void BottomPane::connectSignals() {
    Connections& connections = m_impl->connections;
    if (!connections.isEmpty())
        return;
    const auto update = [this] { updateControls(); };
    const OperationManager* operations = theApplication->operationManager();
    // Queued, so that the call that caused the signal has returned. It may be a call by this pane itself.
    connections += connect(
        operations, &OperationManager::sigStartOperation, this,
        [this](Operation operation) { m_impl->onStartOperation(operation); }, Qt::QueuedConnection);
    connections += connect(
        operations, &OperationManager::sigStopOperation, this,
        [this](Operation operation) { m_impl->onStopOperation(operation); }, Qt::QueuedConnection);
    connections += connect(operations, &OperationManager::sigPauseRecord, this, update, Qt::QueuedConnection);
    connections += connect(operations, &OperationManager::sigNewEvent, this, [this, operations] {
        m_impl->recordPage->showEventCount(operations->eventCount());
    });
    connections += connect(theApplication->recordingsManager(), &RecordingsManager::sigActiveRecordingChanged,
                           this, update);
    connections +=
        connect(m_impl->window.cameras(), &WindowCameras::sigSelectedCameraSetChanged, this, update);
    connections +=
        connect(theApplication->windowManager(), &WindowManager::sigVisibleCameraSetChanged, this, update);
    connections += connect(theApplication.get(), &Application::sigSettingsChanged, this, [this] {
        const Application::Settings settings = theApplication->settings();
        m_impl->recordPage->applySettings(settings);
        m_impl->reviewPage->applySettings(settings.Review);
    });
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this,
                           [this] { m_impl->showPerspective(); });
    frameLocator()->connectSignals();
}

// The buttons, Ctrl+E and the record page's own signal stay connected, because they aren't in this
// list.
void BottomPane::disconnectSignals() {
    m_impl->connections.clear();
    frameLocator()->disconnectSignals();
}

FrameLocator* BottomPane::frameLocator() const {
    return m_impl->reviewPage->frameLocator();
}

void BottomPane::setVideoAreaVisible(bool visible) {
    m_impl->arePicturesShown = visible;
    updateControls();
}

// Computes every state anew, so it may be called at any time and repeatedly. For example, if
// pictures are shown in the record perspective, a camera is selected and nothing is running, only
// Record is enabled among the four buttons. Once the recording runs, Pause and Stop are enabled
// instead. During an export, all four are disabled.
void BottomPane::updateControls() {
    const OperationManager& operations = *theApplication->operationManager();
    const bool isRecording = operations.isRecording(0);
    const bool isReviewing = operations.isReviewing(0);
    const bool isExporting = operations.isExporting(0);
    const bool isUsable = m_impl->arePicturesShown && !isExporting;
    const bool isReview = theApplication->isReviewPerspective();
    m_impl->stop->setEnabled(!isExporting && (isRecording || isReviewing));
    m_impl->record->setEnabled(isUsable && !isReview && !isRecording &&
                               !m_impl->window.cameras()->selectedCameras().empty());
    m_impl->pause->setEnabled(isUsable && isRecording);
    // Review needs an active recording and at least one visible camera, whereas Record needs a
    // selected camera.
    m_impl->review->setEnabled(isUsable && isReview && !isReviewing &&
                               theApplication->recordingsManager()->activeRecordingInfo() &&
                               !theApplication->windowManager()->visibleCameras(true).empty());
    m_impl->reviewPage->updateControls(isUsable);
    m_impl->updateRecordState();
}

// Counts the recording cameras by state. If three cameras are recording and one of them is paused,
// the page gets 2 and 1, and Pause is checked. After the stop signal, both counts are 0 even if
// the operation manager still reports cameras as recording, because the flag is tested first.
void BottomPane::Impl::updateRecordState() {
    int recording = 0;
    int paused = 0;
    if (isRecording)
        for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false))
            if (theApplication->operationManager()->isRecording(key))
                ++(camera->state().isPaused() ? paused : recording);
    // setChecked() doesn't emit clicked(), so this can't toggle the pause again.
    pause->setChecked(paused > 0);
    recordPage->showState(recording, paused);
}

// Record and Pause make way for Review, and the other way round, while Stop stays visible in both
// perspectives. The update at the end is needed because the enabled states depend on the
// perspective.
void BottomPane::Impl::showPerspective() {
    const bool isReview = theApplication->isReviewPerspective();
    HelpFilter::addHelp(&pane, isReview ? "Bottom Pane Review" : "Bottom Pane Record");
    record->setVisible(!isReview);
    pause->setVisible(!isReview);
    review->setVisible(isReview);
    // The cast gives both branches a common type. Without it, the two unrelated pointer types
    // wouldn't compile.
    pages->setCurrentWidget(isReview ? static_cast<QWidget*>(reviewPage) : recordPage);
    recordPage->setWatching(!isReview);
    reviewPage->frameLocator()->reset();
    pane.updateControls();
}

void BottomPane::Impl::onStartOperation(Operation operation) {
    // The signal is emitted once for each camera, and again when the next recording takes over from a running
    // one.
    if (operation == Operation::Record) {
        isRecording = true;
        // Called for each of these signals, so the page must cope with repeated calls during one
        // recording.
        recordPage->recordingStarted(theApplication->operationManager()->recordingSupportsEventMarkers());
    }
    pane.updateControls();
}

// The page learns about the end in two steps. The first Record or StoppingRecord signal clears the
// flag and calls recordingStops(). std::exchange returns the old value, so later signals skip this
// step. recordingStopped() is called on a Record signal if nothing is being recorded any more. As
// the signals are queued, this is tested on delivery, so several late signals can each call it.
void BottomPane::Impl::onStopOperation(Operation operation) {
    if ((operation == Operation::Record || operation == Operation::StoppingRecord) &&
        std::exchange(isRecording, false))
        recordPage->recordingStops();
    if (operation == Operation::Record && !theApplication->operationManager()->isRecording(0))
        recordPage->recordingStopped();
    pane.updateControls();
}

// The keys can be pressed at any time, so canAddEvent() decides whether the record page accepts an
// event. If not, nothing happens.
void BottomPane::Impl::addEvent() {
    if (theApplication->isReviewPerspective())
        reviewPage->frameLocator()->addEvent();
    else if (recordPage->canAddEvent())
        emit recordPage->sigAddEvent();
}

} // namespace Ostrel
