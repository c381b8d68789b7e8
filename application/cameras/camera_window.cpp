#include "application/cameras/camera_window.h"

#include "application/engine/application.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/operations/operation_manager.h"
#include "application/shell/help_filter.h"
#include "common/common_qt/video_viewer.h"

#include <QVBoxLayout>

#include <deque>
#include <mutex>

namespace Ostrel {

struct CameraWindow::Impl {
    Impl(CameraWindow& owner, CameraKey cameraKey)
        : window(owner), key(cameraKey), camera(theApplication->cameraManager()->camera(cameraKey)) {}

    CameraWindow& window;
    const CameraKey key;
    const CameraHandle camera;
    CommonQt::VideoViewer* viewer =
        new CommonQt::VideoViewer(&window, Common::Log::instance(), false, Qt::black, false, 10, 1, true);

    std::mutex mutex;
    // Guarded by `mutex`.
    std::deque<CameraFrame::Handle> frames;
    int wakeUps = 0;
    bool isBlocked = true;

    void onFrameReady();
};

CameraWindow::CameraWindow(CameraKey key, VideoWindow*, QWidget* parent)
    : QFrame(parent), m_impl(new Impl(*this, key)) {
    hide();
    HelpFilter::addHelp(this, "Camera Window");
    setObjectName("cameraWindow");
    setFrameShape(QFrame::Box);
    setLineWidth(4);
    setStyleSheet("#cameraWindow { border: 2px solid darkgray; }");
    setToolTip(m_impl->camera->name());
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_impl->viewer);
}

CameraWindow::~CameraWindow() {
    // Qt hides a widget that is deleted, but no longer asks this class.
    if (theApplication && theApplication->operationManager())
        theApplication->operationManager()->removeFrameListener(m_impl->key, this);
}

CameraKey CameraWindow::cameraKey() const {
    return m_impl->key;
}

std::optional<Common::Timestamp> CameraWindow::displayedTimestamp() const {
    const Common::FrameHandle frame = m_impl->viewer->currentFrame();
    return frame ? std::optional(frame->getTimestamp()) : std::nullopt;
}

void CameraWindow::setFrame(const Common::FrameHandle& frame, bool /*force*/) {
    m_impl->viewer->setFrame(frame);
    if (frame)
        emit sigFrameReceived(m_impl->key, frame, Operation::None);
}

void CameraWindow::clearDisplay(bool resetView) {
    m_impl->viewer->clear();
    if (resetView)
        m_impl->viewer->resetScrollPosition();
}

void CameraWindow::setActiveRecording(const RecordingKey&) {}
void CameraWindow::refreshRecording(const RecordingKey&) {}
void CameraWindow::connectSignals() {}
void CameraWindow::disconnectSignals() {}
void CameraWindow::onStartOperation(Operation, CameraKey) {}
void CameraWindow::onStopOperation(Operation, CameraKey) {}
void CameraWindow::onRecordStatus(CameraKey, std::uint64_t) {}

bool CameraWindow::notifyFrame(CameraFrame::Handle frame) {
    constexpr std::size_t queueLimit = 4;
    constexpr int wakeUpLimit = 2;
    const std::lock_guard lock(m_impl->mutex);
    if (m_impl->isBlocked)
        return true;
    if (m_impl->frames.size() >= queueLimit)
        m_impl->frames.clear();
    m_impl->frames.push_back(std::move(frame));
    if (m_impl->wakeUps < wakeUpLimit) {
        ++m_impl->wakeUps;
        QMetaObject::invokeMethod(
            this, [this] { m_impl->onFrameReady(); }, Qt::QueuedConnection);
    }
    return true;
}

void CameraWindow::Impl::onFrameReady() {
    CameraFrame::Handle frame;
    {
        const std::lock_guard lock(mutex);
        --wakeUps;
        // The queue may have been emptied meanwhile.
        if (frames.empty())
            return;
        frame = frames.front();
        frames.pop_front();
    }
    if (window.isVisible())
        window.setFrame(frame->frame(), false);
}

bool CameraWindow::isShown() const {
    return isVisible();
}

void CameraWindow::blockFrames() {
    const std::lock_guard lock(m_impl->mutex);
    m_impl->isBlocked = true;
    m_impl->frames.clear();
}

void CameraWindow::showEvent(QShowEvent*) {
    {
        const std::lock_guard lock(m_impl->mutex);
        m_impl->isBlocked = false;
    }
    theApplication->operationManager()->addFrameListener(m_impl->key, this);
}

void CameraWindow::hideEvent(QHideEvent*) {
    blockFrames();
    theApplication->operationManager()->removeFrameListener(m_impl->key, this);
}

} // namespace Ostrel
