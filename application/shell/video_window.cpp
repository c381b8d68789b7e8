#include "application/shell/video_window.h"

#include "application/cameras/video_area.h"
#include "application/engine/operations/camera_manager.h"
#include "application/engine/settings.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/bottom_pane_banner.h"
#include "application/shell/left_pane.h"
#include "application/shell/left_pane_banner.h"
#include "application/shell/right_pane.h"
#include "application/shell/video_window_settings.h"
#include "application/shell/window_manager.h"
#include "application/shell/window_status_bar.h"
#include "application/widgets/connections.h"
#include "application/widgets/help_filter.h"

#include <QCloseEvent>
#include <QCoreApplication>
#include <QHBoxLayout>
#include <QSplitter>
#include <QTimer>

#include <algorithm>

namespace Ostrel {

namespace {

std::set<CameraKey> keysOf(bool review) {
    std::set<CameraKey> keys;
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(review))
        keys.insert(key);
    return keys;
}

} // namespace

struct VideoWindow::Impl {
    Impl(VideoWindow& owner, Id itsId) : window(owner), id(itsId) {
        moved.setSingleShot(true);
        moved.setInterval(200);
        connect(&moved, &QTimer::timeout, &window, [this] { notePlace(); });
    }

    VideoWindow& window;
    Id id;
    Settings settings;
    LeftPane* leftPane = nullptr;
    LeftPaneBanner* leftBanner = nullptr;
    RightPane* rightPane = nullptr;
    // In the control window only
    BottomPane* bottomPane = nullptr;
    BottomPaneBanner* bottomBanner = nullptr;
    QSplitter* splitter = nullptr;
    WindowStatusBar* statusBar = nullptr;
    /// 0: none.
    CameraKey fullScreenCamera = 0;
    /// The right pane shows its pictures.
    bool isVideoAreaShown = true;
    bool isClosed = false;
    /// Runs until its new place is noted. That is a little later: on X11 a window that is
    /// maximised learns of its size before it learns why.
    QTimer moved;
    Connections connections;

    void build();
    /// Its place in the file belongs to another one once it has closed.
    void save() {
        if (!isClosed)
            settings.save(id);
    }
    void notePlace();
    std::set<CameraKey>& shownCameras() {
        return theApplication->isReviewPerspective() ? settings.visibleCamerasReview
                                                     : settings.visibleCamerasRecord;
    }
    void setSelection(std::set<CameraKey> cameras);
    void setShownCameras(std::set<CameraKey> cameras);
    void showPanes();
    /// The pane takes more when its page needs that.
    void applyLeftPaneWidth();
    void updateTitle();

    void onCameraMapChanged();
    /// Forgets those that have gone, and gives new ones a place in the order.
    void followLiveCameras();
    void onVideoWindowClosed(Id closed);
};

VideoWindow::VideoWindow(Id id) : m_impl(new Impl(*this, id)) {
    m_impl->settings.load(id);
    m_impl->build();
}

VideoWindow::VideoWindow(Id id, const Settings& settings) : m_impl(new Impl(*this, id)) {
    m_impl->settings = settings;
    m_impl->save();
    m_impl->build();
}

VideoWindow::~VideoWindow() = default;

void VideoWindow::Impl::build() {
    theApplication->showSplashMessage("Creating video window \"" + settings.name + "\"", 0);
    HelpFilter::addHelp(&window, "Video Window");
    window.setAttribute(Qt::WA_DeleteOnClose);
    window.setStatusBar(statusBar = new WindowStatusBar);

    leftPane = new LeftPane(&window);
    leftBanner = new LeftPaneBanner(&window);
    rightPane = new RightPane(&window);
    if (settings.control) {
        bottomPane = new BottomPane(&window);
        bottomBanner = new BottomPaneBanner(&window);
    }

    splitter = new QSplitter;
    splitter->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    splitter->setHandleWidth(8);
    splitter->setOpaqueResize(false);
    splitter->setChildrenCollapsible(false);
    splitter->setStyleSheet("QSplitter::handle { background: rgb(240,230,140) }");
    splitter->setContextMenuPolicy(Qt::PreventContextMenu);
    splitter->addWidget(leftPane);
    splitter->addWidget(rightPane);

    auto* central = new QWidget;
    auto* layout = new QVBoxLayout(central);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    auto* upper = new QHBoxLayout;
    upper->setSpacing(0);
    upper->addWidget(leftBanner);
    upper->addWidget(splitter);
    layout->addLayout(upper);
    if (bottomPane) {
        layout->addWidget(bottomPane);
        layout->addWidget(bottomBanner);
    }
    window.setCentralWidget(central);

    window.setGeometry(settings.geometry);
    applyLeftPaneWidth();
    splitter->setStretchFactor(0, 0);
    splitter->setStretchFactor(1, 1);
    showPanes();
    if (settings.maximized)
        window.setWindowState(Qt::WindowMaximized);
    else if (settings.minimized)
        window.setWindowState(Qt::WindowMinimized);
    updateTitle();
    QWidget* inFront = rightPane;
    if (settings.control)
        inFront = theApplication->cameraManager()->cameraCount(false) > 0 ? static_cast<QWidget*>(bottomPane)
                                                                          : leftPane;
    inFront->setFocus(Qt::OtherFocusReason);
}

void VideoWindow::Impl::notePlace() {
    moved.stop();
    if (window.isFullScreen())
        return;
    settings.maximized = window.isMaximized();
    settings.minimized = window.isMinimized();
    if (!settings.maximized && !settings.minimized)
        settings.geometry = window.geometry();
    save();
}

void VideoWindow::Impl::applyLeftPaneWidth() {
    splitter->setSizes({int(settings.leftPaneWidth), window.width() - int(settings.leftPaneWidth)});
}

void VideoWindow::Impl::showPanes() {
    leftPane->setVisible(settings.leftPaneVisible && !fullScreenCamera);
    leftBanner->setVisible(!settings.leftPaneVisible && !fullScreenCamera);
    rightPane->show();
    if (bottomPane) {
        bottomPane->setVisible(settings.bottomPaneVisible && !fullScreenCamera);
        bottomBanner->setVisible(!settings.bottomPaneVisible && !fullScreenCamera);
    }
}

void VideoWindow::Impl::updateTitle() {
    const QString program = QCoreApplication::applicationName();
    window.setWindowTitle(settings.name.isEmpty() ? program : program + " - " + settings.name);
}

void VideoWindow::connectSignals() {
    if (!m_impl->connections.isEmpty())
        return;
    // The panes first: a new camera's window is shown before the camera has a place here.
    m_impl->leftPane->connectSignals();
    m_impl->rightPane->connectSignals();
    if (m_impl->bottomPane)
        m_impl->bottomPane->connectSignals();
    m_impl->statusBar->connectSignals();
    Connections& connections = m_impl->connections;
    const auto onCameraMapChanged = [this] { m_impl->onCameraMapChanged(); };
    CameraManager* cameras = theApplication->cameraManager();
    connections += connect(cameras, &CameraManager::sigCameraMapChanged, this, onCameraMapChanged);
    connections += connect(cameras, &CameraManager::sigReviewCameraMapChanged, this, onCameraMapChanged);
    connections += connect(theApplication.get(), &Application::sigPerspectiveChanged, this, [this] {
        setFullScreen(0);
        statusBar()->clearMessage();
        // What came or went during the review.
        m_impl->onCameraMapChanged();
    });
    connections += connect(theApplication->windowManager(), &WindowManager::sigVideoWindowClosed, this,
                           [this](Id closed) { m_impl->onVideoWindowClosed(closed); });
    connections += connect(m_impl->splitter, &QSplitter::splitterMoved, this, [this] {
        m_impl->settings.leftPaneWidth = unsigned(m_impl->leftPane->width());
        m_impl->save();
    });
    // A later window finds the cameras there.
    if (theApplication->isInitialized())
        m_impl->onCameraMapChanged();
}

void VideoWindow::disconnectSignals() {
    m_impl->leftPane->disconnectSignals();
    m_impl->rightPane->disconnectSignals();
    if (m_impl->bottomPane)
        m_impl->bottomPane->disconnectSignals();
    m_impl->statusBar->disconnectSignals();
    m_impl->connections.clear();
}

VideoWindow::Id VideoWindow::id() const {
    return m_impl->id;
}
QString VideoWindow::name() const {
    return m_impl->settings.name;
}
bool VideoWindow::isControlWindow() const {
    return m_impl->settings.control;
}
LeftPane* VideoWindow::leftPane() const {
    return m_impl->leftPane;
}
RightPane* VideoWindow::rightPane() const {
    return m_impl->rightPane;
}
BottomPane* VideoWindow::bottomPane() const {
    return m_impl->bottomPane;
}

void VideoWindow::setName(const QString& name) {
    if (name == m_impl->settings.name)
        return;
    m_impl->settings.name = name;
    m_impl->save();
    m_impl->updateTitle();
}

// Its look

void VideoWindow::setLeftPaneVisible(bool visible) {
    if (visible == m_impl->settings.leftPaneVisible)
        return;
    m_impl->settings.leftPaneVisible = visible;
    m_impl->showPanes();
    m_impl->save();
}

void VideoWindow::setBottomPaneVisible(bool visible) {
    if (visible == m_impl->settings.bottomPaneVisible)
        return;
    m_impl->settings.bottomPaneVisible = visible;
    m_impl->showPanes();
    m_impl->save();
}

void VideoWindow::setLeftPaneActiveWidget(int page) {
    m_impl->settings.leftPaneActiveWidget = page;
    m_impl->save();
    // The page before may have needed more than the user's width. The layouts come first.
    QTimer::singleShot(0, this, [this] { m_impl->applyLeftPaneWidth(); });
}

void VideoWindow::setRightPaneActiveWidget(int page) {
    m_impl->settings.rightPaneActiveWidget = page;
    m_impl->save();
}

double VideoWindow::liveFrameRateLimit() const {
    return m_impl->settings.liveFrameRateLimit;
}

void VideoWindow::setLiveFrameRateLimit(double framesPerSecond) {
    if (framesPerSecond == m_impl->settings.liveFrameRateLimit)
        return;
    m_impl->settings.liveFrameRateLimit = framesPerSecond;
    m_impl->save();
    emit sigLiveFrameRateLimitChanged(framesPerSecond);
}

bool VideoWindow::liveFrameRateNoLimit() const {
    return m_impl->settings.liveFrameRateNoLimit;
}

void VideoWindow::setLiveFrameRateNoLimit(bool noLimit) {
    if (noLimit == m_impl->settings.liveFrameRateNoLimit)
        return;
    m_impl->settings.liveFrameRateNoLimit = noLimit;
    m_impl->save();
    emit sigLiveFrameRateNoLimitChanged(noLimit);
}

void VideoWindow::setFullScreen(CameraKey camera) {
    if (camera == std::exchange(m_impl->fullScreenCamera, camera))
        return;
    m_impl->showPanes();
    m_impl->rightPane->setToolBarVisible(camera == 0);
    m_impl->rightPane->setFrameShape(camera == 0 ? QFrame::StyledPanel : QFrame::NoFrame);
    m_impl->rightPane->videoArea()->setWindowSpacing(camera == 0 ? -1 : 0);
    statusBar()->setVisible(camera == 0);
    if (camera != 0)
        showFullScreen();
    else if (m_impl->settings.maximized)
        showMaximized();
    else
        showNormal();
    emit sigVisibleCameraSetChanged();
}

CameraKey VideoWindow::fullScreenCamera() const {
    return m_impl->fullScreenCamera;
}

void VideoWindow::showStatusMessage(const QString& text) {
    statusBar()->showMessage(text);
}

void VideoWindow::emitUpdateAutoFit(bool autoFit) {
    emit sigUpdateAutoFit(autoFit);
}

// The selection

void VideoWindow::Impl::setSelection(std::set<CameraKey> cameras) {
    settings.selectedCameras = std::move(cameras);
    emit window.sigSelectedCameraSetChanged();
    save();
}

std::set<CameraKey> VideoWindow::selectedCameras() const {
    return m_impl->settings.selectedCameras;
}

bool VideoWindow::isCameraSelected(CameraKey camera) const {
    return m_impl->settings.selectedCameras.contains(camera);
}

void VideoWindow::selectCamera(CameraKey camera, bool exclusive) {
    if (!theApplication->isRecordPerspective())
        return;
    std::set<CameraKey> selection = exclusive ? std::set<CameraKey>() : selectedCameras();
    selection.insert(camera);
    m_impl->setSelection(std::move(selection));
}

void VideoWindow::selectCameras(const std::set<CameraKey>& cameras, bool exclusive) {
    if (!theApplication->isRecordPerspective())
        return;
    std::set<CameraKey> selection = exclusive ? std::set<CameraKey>() : selectedCameras();
    selection.insert(cameras.begin(), cameras.end());
    if (selection != m_impl->settings.selectedCameras)
        m_impl->setSelection(std::move(selection));
}

void VideoWindow::selectCameraGroup(std::uint64_t group) {
    const std::set<CameraKey> cameras = theApplication->cameraManager()->cameraGroup(group)->cameraKeys();
    if (!cameras.empty())
        selectCameras(cameras, true);
}

void VideoWindow::selectAllCameras() {
    if (theApplication->isRecordPerspective())
        m_impl->setSelection(keysOf(false));
}

void VideoWindow::deselectCamera(CameraKey camera) {
    if (!theApplication->isRecordPerspective())
        return;
    std::set<CameraKey> selection = selectedCameras();
    selection.erase(camera);
    m_impl->setSelection(std::move(selection));
}

void VideoWindow::deselectAllCameras() {
    if (theApplication->isRecordPerspective())
        m_impl->setSelection({});
}

bool VideoWindow::wasCameraSelected(CameraKey camera) const {
    return !theApplication->settings().RetainCameraWindowsOnStartup ||
           !m_impl->settings.cameraOrder.contains(camera) || isCameraSelected(camera);
}

// The cameras shown

std::set<CameraKey> VideoWindow::visibleCameras() const {
    if (theApplication->isRecordPerspective() && !m_impl->isVideoAreaShown)
        return {};
    if (m_impl->fullScreenCamera)
        return {m_impl->fullScreenCamera};
    return m_impl->shownCameras();
}

bool VideoWindow::isCameraVisible(CameraKey camera) const {
    return m_impl->shownCameras().contains(camera);
}

void VideoWindow::setCameraVisible(CameraKey camera, bool visible) {
    if (camera == 0) {
        if (std::exchange(m_impl->isVideoAreaShown, visible) != visible &&
            theApplication->isRecordPerspective() && !m_impl->settings.visibleCamerasRecord.empty())
            emit sigVisibleCameraSetChanged();
        return;
    }
    std::set<CameraKey> cameras = m_impl->shownCameras();
    if (visible)
        cameras.insert(camera);
    else
        cameras.erase(camera);
    m_impl->setShownCameras(std::move(cameras));
}

void VideoWindow::Impl::setShownCameras(std::set<CameraKey> cameras) {
    if (cameras == shownCameras())
        return;
    shownCameras() = std::move(cameras);
    emit window.sigVisibleCameraSetChanged();
    save();
}

void VideoWindow::showAllCameras() {
    m_impl->setShownCameras(keysOf(theApplication->isReviewPerspective()));
}

void VideoWindow::hideAllCameras() {
    m_impl->setShownCameras({});
}

void VideoWindow::showCameraGroup(std::uint64_t group) {
    const std::set<CameraKey> cameras = theApplication->cameraManager()->cameraGroup(group)->cameraKeys();
    if (!cameras.empty())
        m_impl->setShownCameras(cameras);
}

bool VideoWindow::wasCameraHidden(CameraKey camera) const {
    return theApplication->settings().RetainCameraWindowsOnStartup &&
           m_impl->settings.cameraOrder.contains(camera) &&
           !m_impl->settings.visibleCamerasRecord.contains(camera);
}

// Their order

QVector<CameraKey> VideoWindow::cameraOrder() const {
    return m_impl->settings.cameraOrder;
}

void VideoWindow::setCameraOrder(const QVector<CameraKey>& order) {
    if (order == m_impl->settings.cameraOrder)
        return;
    m_impl->settings.cameraOrder = order;
    emit sigCameraOrderChanged();
    m_impl->save();
}

void VideoWindow::moveCamera(CameraKey camera, CameraKey after) {
    QVector<CameraKey> order = cameraOrder();
    order.removeAll(camera);
    // Behind one that isn't there: to the end.
    const int place = after == 0 ? 0 : order.contains(after) ? order.indexOf(after) + 1 : order.size();
    order.insert(place, camera);
    setCameraOrder(order);
}

void VideoWindow::Impl::onCameraMapChanged() {
    const bool isReview = theApplication->isReviewPerspective();
    if (!theApplication->cameraManager()->cameras(isReview).contains(fullScreenCamera))
        window.setFullScreen(0);
    // During the start the list of cameras has yet to ask which of them are new.
    if (!isReview && theApplication->isInitialized())
        followLiveCameras();
    // Which asks what is selected.
    if (bottomPane)
        bottomPane->updateControls();
}

void VideoWindow::Impl::followLiveCameras() {
    const std::set<CameraKey> cameras = keysOf(false);
    const auto isGone = [&](CameraKey camera) { return !cameras.contains(camera); };
    std::erase_if(settings.selectedCameras, isGone);
    std::erase_if(settings.visibleCamerasRecord, isGone);
    QVector<CameraKey> order = settings.cameraOrder;
    for (const CameraKey camera : cameras)
        if (!order.contains(camera))
            order += camera;
    order.erase(std::remove_if(order.begin(), order.end(), isGone), order.end());
    window.setCameraOrder(order);
}

void VideoWindow::Impl::onVideoWindowClosed(Id closed) {
    if (closed < id)
        --id;
}

// Events

bool VideoWindow::event(QEvent* event) {
    // Tool buttons would wipe out the status bar's messages.
    if (event->type() == QEvent::StatusTip)
        return true;
    return QMainWindow::event(event);
}

void VideoWindow::keyPressEvent(QKeyEvent* event) {
    emit sigHotkeys(event);
    QMainWindow::keyPressEvent(event);
}

void VideoWindow::moveEvent(QMoveEvent* event) {
    QMainWindow::moveEvent(event);
    if (geometry() == m_impl->settings.geometry)
        return;
    m_impl->moved.start();
    emit sigMoved();
}

void VideoWindow::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    m_impl->moved.start();
}

void VideoWindow::closeEvent(QCloseEvent* event) {
    const bool closes = !isControlWindow() || theApplication->windowManager()->isClosingAll();
    event->setAccepted(closes);
    if (!closes) {
        emit sigRequestQuit();
        return;
    }
    m_impl->notePlace();
    m_impl->isClosed = true;
    emit sigWindowClosing(this);
}

} // namespace Ostrel
