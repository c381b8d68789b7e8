#include "application/shell/video_window.h"

#include "application/cameras/video_area.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/recordings/frame_locator.h"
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

#include <QAbstractItemView>
#include <QApplication>
#include <QCloseEvent>
#include <QHBoxLayout>
#include <QScreen>
#include <QSplitter>
#include <QTimer>

namespace Ostrel {

namespace {

VideoWindow::Settings storedSettings(VideoWindow::Id id) {
    VideoWindow::Settings settings;
    settings.load(id);
    return settings;
}

} // namespace

struct VideoWindow::Impl {
    Impl(VideoWindow& owner, Id id, const Settings& itsSettings)
        : window(owner), settings(itsSettings), cameras(id, settings.control) {
        moved.setSingleShot(true);
        moved.setInterval(200);
        connect(&moved, &QTimer::timeout, &window, [this] { storeGeometry(); });
    }

    VideoWindow& window;
    Settings settings;
    WindowCameras cameras;
    LeftPane* leftPane = nullptr;
    LeftPaneBanner* leftBanner = nullptr;
    RightPane* rightPane = nullptr;
    // Only in the control window
    BottomPane* bottomPane = nullptr;
    BottomPaneBanner* bottomBanner = nullptr;
    QSplitter* splitter = nullptr;
    WindowStatusBar* statusBar = nullptr;
    bool isClosed = false;
    /// Delays saving the window's new position. On X11, a window that is being maximized is notified of its
    /// new size before it is notified that it is maximized.
    QTimer moved;
    Connections connections;

    void build();
    /// Does nothing once the window has closed, because its group in the configuration file may then belong
    /// to another window.
    void save() {
        if (isClosed)
            return;
        settings.save(cameras.window());
        cameras.save();
    }
    void storeGeometry();
    void showPanes();
    /// Sets the width chosen by the user. The pane gets wider if its page needs more space.
    void applyLeftPaneWidth();
    void applyFullScreen();
    void updateTitle();
    void onCameraMapChanged();
};

VideoWindow::VideoWindow(Id id) : m_impl(new Impl(*this, id, storedSettings(id))) {
    m_impl->cameras.load();
    m_impl->build();
}

VideoWindow::VideoWindow(Id id, const Settings& settings) : m_impl(new Impl(*this, id, settings)) {
    m_impl->save();
    m_impl->build();
}

VideoWindow::~VideoWindow() {
    // Delete the panes first, because they use `m_impl->cameras` until they are destroyed.
    delete centralWidget();
}

void VideoWindow::Impl::build() {
    theApplication->showSplashMessage("Creating video window \"" + settings.name + "\"", 0);
    HelpFilter::addHelp(&window, "Video Window");
    window.setAttribute(Qt::WA_DeleteOnClose);
    window.setStatusBar(statusBar = new WindowStatusBar);
    for (const auto changed :
         {&WindowCameras::sigSelectedCameraSetChanged, &WindowCameras::sigVisibleCameraSetChanged,
          &WindowCameras::sigCameraOrderChanged})
        connect(&cameras, changed, &window, [this] { save(); });
    connect(&cameras, &WindowCameras::sigFullScreenChanged, &window, [this] { applyFullScreen(); });

    rightPane = new RightPane(&window);
    leftPane = new LeftPane(&window);
    leftBanner = new LeftPaneBanner(&window);
    if (settings.control) {
        bottomPane = new BottomPane(&window);
        bottomBanner = new BottomPaneBanner(&window);
        connect(rightPane->videoArea(), &VideoArea::sigVisibilityChanged, bottomPane,
                &BottomPane::setVideoAreaVisible);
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
    qApp->installEventFilter(&window);
}

void VideoWindow::Impl::storeGeometry() {
    moved.stop();
    if (window.isFullScreen())
        return;
    settings.maximized = window.isMaximized();
    settings.minimized = window.isMinimized();
    if (!settings.maximized && !settings.minimized)
        settings.geometry = window.geometry();
    // The window may have been moved to another monitor with a keyboard shortcut. It should open there the
    // next time.
    const QRect screen = window.screen()->availableGeometry();
    if (settings.maximized && !screen.contains(settings.geometry.center()))
        settings.geometry.moveCenter(screen.center());
    save();
}

void VideoWindow::Impl::applyLeftPaneWidth() {
    splitter->setSizes({int(settings.leftPaneWidth), window.width() - int(settings.leftPaneWidth)});
}

void VideoWindow::Impl::showPanes() {
    const bool isFullScreen = cameras.fullScreenCamera() != 0;
    leftPane->setVisible(settings.leftPaneVisible && !isFullScreen);
    leftBanner->setVisible(!settings.leftPaneVisible && !isFullScreen);
    rightPane->show();
    if (bottomPane) {
        bottomPane->setVisible(settings.bottomPaneVisible && !isFullScreen);
        bottomBanner->setVisible(!settings.bottomPaneVisible && !isFullScreen);
    }
}

void VideoWindow::Impl::updateTitle() {
    const QString program = QCoreApplication::applicationName();
    window.setWindowTitle(settings.name.isEmpty() ? program : program + " - " + settings.name);
}

void VideoWindow::connectSignals() {
    if (!m_impl->connections.isEmpty())
        return;
    // Connect the panes first: the list of cameras must detect new cameras before they are added to the
    // window's camera order.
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
        m_impl->cameras.setFullScreen(0);
        statusBar()->clearMessage();
        // Cameras may have been added or removed during the review.
        m_impl->onCameraMapChanged();
    });
    connections += connect(theApplication->windowManager(), &WindowManager::sigVideoWindowClosed, this,
                           [this](Id closed) {
                               if (closed < id())
                                   m_impl->cameras.decrementWindowId();
                           });
    connections += connect(m_impl->splitter, &QSplitter::splitterMoved, this, [this] {
        m_impl->settings.leftPaneWidth = unsigned(m_impl->leftPane->width());
        m_impl->save();
    });
    // In a window that is opened later, the cameras already exist.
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
    return m_impl->cameras.window();
}
QString VideoWindow::name() const {
    return m_impl->settings.name;
}
bool VideoWindow::isControlWindow() const {
    return m_impl->settings.control;
}
WindowCameras* VideoWindow::cameras() const {
    return &m_impl->cameras;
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

// Layout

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
    // The previous page may have needed more than the user's width. Restore that width after the layouts have
    // been updated.
    QTimer::singleShot(0, this, [this] { m_impl->applyLeftPaneWidth(); });
}

void VideoWindow::setRightPaneActiveWidget(int page) {
    m_impl->settings.rightPaneActiveWidget = page;
    m_impl->save();
}

void VideoWindow::Impl::applyFullScreen() {
    const bool isFullScreen = cameras.fullScreenCamera() != 0;
    showPanes();
    rightPane->setToolBarVisible(!isFullScreen);
    rightPane->setFrameShape(isFullScreen ? QFrame::NoFrame : QFrame::StyledPanel);
    rightPane->videoArea()->setWindowSpacing(isFullScreen ? 0 : -1);
    window.statusBar()->setVisible(!isFullScreen);
    if (isFullScreen)
        window.showFullScreen();
    else if (settings.maximized)
        window.showMaximized();
    else
        window.showNormal();
}

void VideoWindow::showStatusMessage(const QString& text) {
    statusBar()->showMessage(text);
}

void VideoWindow::Impl::onCameraMapChanged() {
    const bool isReview = theApplication->isReviewPerspective();
    if (!theApplication->cameraManager()->cameras(isReview).contains(cameras.fullScreenCamera()))
        cameras.setFullScreen(0);
    // Don't update the order while the program starts, because the list of cameras still has to detect which
    // of them are new.
    if (!isReview && theApplication->isInitialized())
        cameras.update();
    // The controls depend on the selected cameras.
    if (bottomPane)
        bottomPane->updateControls();
}

// Events

bool VideoWindow::event(QEvent* event) {
    // Otherwise, the status tips of tool buttons would remove the messages in the status bar.
    if (event->type() == QEvent::StatusTip)
        return true;
    return QMainWindow::event(event);
}

/// Decides whether a control or the window receives a key that both of them use.
bool VideoWindow::eventFilter(QObject* object, QEvent* event) {
    if (event->type() != QEvent::ShortcutOverride)
        return QMainWindow::eventFilter(object, event);
    const auto* control = qobject_cast<QWidget*>(object);
    const auto* key = static_cast<QKeyEvent*>(event);
    if (!control || control->window() != this || key->modifiers() != Qt::ControlModifier)
        return false;
    // Lists don't claim Ctrl+A themselves, but select all items with it if they can.
    const auto* list = qobject_cast<const QAbstractItemView*>(control);
    const bool isKept =
        key->key() == Qt::Key_A && list && list->selectionMode() != QAbstractItemView::SingleSelection;
    event->setAccepted(isKept);
    // On X11, text fields use Ctrl+E and Ctrl+U for editing. The window's shortcuts have priority.
    return isKept || key->key() == Qt::Key_E || key->key() == Qt::Key_U;
}

/// Handles Left, Right, Escape and F1. Controls need the arrow keys and Escape, too, so these keys only
/// arrive here if the focused control has no use for them. All other keys of the program are shortcuts
/// (`window_keys.h`).
void VideoWindow::keyPressEvent(QKeyEvent* event) {
    const int key = event->key();
    if (key == Qt::Key_Escape)
        m_impl->rightPane->videoArea()->onEscape();
    else if (m_impl->bottomPane && (key == Qt::Key_Left || key == Qt::Key_Right))
        m_impl->bottomPane->frameLocator()->onArrowKey(*event);
    else if (key == Qt::Key_F1 && event->modifiers() == Qt::NoModifier)
        showHelp("Main");
    else
        QMainWindow::keyPressEvent(event);
}

void VideoWindow::moveEvent(QMoveEvent* event) {
    QMainWindow::moveEvent(event);
    if (geometry() != m_impl->settings.geometry)
        m_impl->moved.start();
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
    m_impl->storeGeometry();
    m_impl->isClosed = true;
    emit sigWindowClosing(this);
}

} // namespace Ostrel
