/*
 * Keeps the list of open video windows and takes each one through its life. `add` lists, connects
 * and shows a window; its closing signal leads to `onVideoWindowClosed`, which unlists it and
 * updates the tiling, the stored configuration and the program's activation window. Lookups search
 * the same list, so their results change as soon as a window is added or erased. To quit,
 * `closeAllWindows` asks through `canClose`, finishes the running operations and closes the
 * windows one at a time, while two flags in `Impl` block a second attempt and suppress the updates
 * after each window.
 */
#include "application/shell/window_manager.h"

#include "application/cameras/video_area.h"
#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/operation_manager.h"
#include "application/engine/questions.h"
#include "application/engine/settings.h"
#include "application/recordings/frame_locator.h"
#include "application/shell/bottom_pane.h"
#include "application/shell/right_pane.h"
#include "application/shell/single_application.h"
#include "application/shell/video_window_settings.h"
#include "application/widgets/process_events_for.h"
#include "application/widgets/window_configuration.h"

#include <QApplication>
#include <QProgressDialog>
#include <QScopedValueRollback>

#include <algorithm>

namespace Ostrel {

struct WindowManager::Impl {
    explicit Impl(WindowManager& owner) : manager(owner) {}

    WindowManager& manager;
    /// In the order in which they were created.
    std::vector<VideoWindow*> windows;
    /// True after the user has agreed to quit and everything has been written.
    bool isClosingAll = false;
    // Set while `canClose` or `closeAllWindows` runs, so that a nested call returns false instead
    // of asking again.
    bool isAskingToClose = false;

    void add(VideoWindow* window);
    void connectToTimeLine(const VideoWindow& window);
    /// Null if there is no control window.
    FrameLocator* timeLine() const {
        const VideoWindow* control = manager.controlWindow();
        return control ? control->bottomPane()->frameLocator() : nullptr;
    }
    void autoTile() const;
    void onVideoWindowClosed(VideoWindow* window);
};

WindowManager::WindowManager() : m_impl(new Impl(*this)) {
    theApplication->showSplashMessage("Initializing window manager", 0);
}

// Defined here because `unique_ptr` needs the complete `Impl` to delete it.
WindowManager::~WindowManager() = default;

/// Connects the pictures of a window to the control window's time line. The pictures in all windows show its
/// current time, and can change it.
void WindowManager::Impl::connectToTimeLine(const VideoWindow& window) {
    VideoArea* pictures = window.rightPane()->videoArea();
    // The time line is looked up when the signal arrives, so this keeps working if the control
    // window is opened later, and does nothing once it has closed.
    connect(pictures, &VideoArea::sigTimeChosen, &manager, [this](Common::Timestamp time) {
        if (FrameLocator* locator = timeLine())
            locator->setCurrentTime(time, true);
    });
    // Windows without a bottom pane have no time line of their own. The loop reads the list when
    // the signal arrives, so it also reaches windows opened later.
    if (window.bottomPane())
        connect(window.bottomPane()->frameLocator(), &FrameLocator::sigCurrentTimeChanged, &manager,
                [this](Common::Timestamp time) {
                    for (const VideoWindow* each : windows)
                        each->rightPane()->videoArea()->onFrameLocatorChanged(time);
                });
    // A window opened during a review wouldn't learn the time until its next change, so pass it on
    // now.
    const FrameLocator* locator = timeLine();
    if (theApplication->isReviewPerspective() && locator && locator->currentTime())
        pictures->onReviewTimeChanged(*locator->currentTime());
}

void WindowManager::Impl::add(VideoWindow* window) {
    // The window must be listed first, because `connectToTimeLine` searches the list for the
    // control window, which may be this one.
    windows.push_back(window);
    connect(window, &VideoWindow::sigWindowClosing, &manager,
            [this](VideoWindow* closing) { onVideoWindowClosed(closing); });
    connect(window->cameras(), &WindowCameras::sigVisibleCameraSetChanged, &manager,
            &WindowManager::sigVisibleCameraSetChanged);
    connectToTimeLine(*window);
    window->connectSignals();
    window->show();
}

VideoWindow* WindowManager::createWindow(const VideoWindow::Settings& settings) {
    const WaitCursor wait;
    // The stored count serves as the new id: with 2 saved windows, which have the ids 0 and 1, the
    // new one gets id 2 and the count becomes 3.
    const std::uint64_t id = WindowConfiguration::windowCount();
    auto* window = new VideoWindow(id, settings);
    WindowConfiguration::setWindowCount(id + 1);
    m_impl->add(window);
    m_impl->autoTile();
    emit sigVisibleCameraSetChanged();
    return window;
}

void WindowManager::restoreWindows() {
    theApplication->showSplashMessage("Restoring window configuration", 0);
    const std::uint64_t count = WindowConfiguration::windowCount();
    // The stored number may be damaged.
    WindowConfiguration::setWindowCount(count);
    for (std::uint64_t id = 0; id < count; ++id)
        m_impl->add(new VideoWindow(id));
    if (VideoWindow* control = controlWindow()) {
        m_impl->autoTile();
        // The other windows were created later and may cover it.
        control->raise();
        control->activateWindow();
        return;
    }
    // Reached if no window was saved, or if none of the restored ones is a control window.
    VideoWindow::Settings settings;
    settings.name = "Control";
    createWindow(settings);
}

VideoWindow* WindowManager::controlWindow() const {
    const auto window = std::ranges::find_if(m_impl->windows, &VideoWindow::isControlWindow);
    return window == m_impl->windows.end() ? nullptr : *window;
}

// The position is an index in order of creation, not an id. It shifts when an earlier window
// closes: after the first of three has closed, position 1 is the former third window.
VideoWindow* WindowManager::videoWindow(unsigned position) const {
    return position < m_impl->windows.size() ? m_impl->windows[position] : nullptr;
}

std::vector<VideoWindow*> WindowManager::videoWindows() const {
    return m_impl->windows;
}

VideoWindow* WindowManager::windowNamed(const QString& name) const {
    const auto window = std::ranges::find(m_impl->windows, name, &VideoWindow::name);
    return window == m_impl->windows.end() ? nullptr : *window;
}

QString WindowManager::uniqueWindowName() const {
    // Finds the lowest free number: if "Window 1" and "Window 3" are open, the result is "Window
    // 2".
    for (int number = 1;; ++number) {
        const QString name = QString("Window %1").arg(number);
        if (!windowNamed(name))
            return name;
    }
}

std::set<CameraKey> WindowManager::visibleCameras(bool visible) const {
    std::set<CameraKey> shown;
    // Duplicates are dropped: windows showing {A, B} and {B, C} give {A, B, C}. With a live camera
    // D as well, the hidden set is {D}.
    for (const VideoWindow* window : m_impl->windows)
        shown.merge(window->cameras()->visibleCameras());
    if (visible)
        return shown;
    std::set<CameraKey> hidden;
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false))
        if (!shown.contains(key))
            hidden.insert(key);
    return hidden;
}

void WindowManager::tileWindows(bool allMonitors, TileArrangement arrangement) {
    bool isFrameMissing = false;
    for (const VideoWindow* window : m_impl->windows) {
        // Must be read before full screen mode is left in the next statement.
        isFrameMissing |= window->isFullScreen();
        // This also shows the window's bars and its list of cameras again.
        window->cameras()->setFullScreen(0);
    }
    // The size of the frame is updated after that of the window.
    if (isFrameMissing)
        processEventsFor(100);
    // Copied only after events have been processed, because a window may close in the meantime,
    // which erases it from the list.
    const std::vector<QWidget*> windows(m_impl->windows.begin(), m_impl->windows.end());
    if (allMonitors)
        tileOnAllScreens(windows);
    else
        tileOnScreen(windows, *QGuiApplication::primaryScreen(), arrangement);
}

void WindowManager::Impl::autoTile() const {
    enum : unsigned { Never = 0, OnPrimaryMonitor = 1, OnAllMonitors = 2 };
    // Values other than 0 and 2 tile on the primary monitor.
    const unsigned where = theApplication->settings().AutoTileWindows;
    if (where != Never)
        manager.tileWindows(where == OnAllMonitors, TileArrangement::Grid);
}

void WindowManager::Impl::onVideoWindowClosed(VideoWindow* window) {
    // Both values are read up front, while the window is still intact, and decide below what is
    // updated.
    const bool wasControlWindow = window->isControlWindow();
    const VideoWindow::Id id = window->id();
    window->disconnectSignals();
    std::erase(windows, window);
    // The window has already been erased, so `controlWindow` can only find a remaining one.
    // Outside of quitting, the cameras are saved only when the last control window closes.
    if (isClosingAll || (wasControlWindow && !manager.controlWindow()))
        theApplication->cameraManager()->save(true);

    auto* program = qobject_cast<SingleApplication*>(QCoreApplication::instance());
    // If the activation window is no longer in the list, the control window takes its place. That
    // may be null if only other windows remain.
    if (program && !windows.empty() &&
        !std::ranges::count(windows, program->activationWindow(),
                            [](VideoWindow* open) -> QWidget* { return open; }))
        program->setActivationWindow(manager.controlWindow());

    if (isClosingAll)
        return;
    autoTile();
    if (!wasControlWindow) {
        WindowConfiguration::removeWindow(id);
        emit manager.sigVisibleCameraSetChanged();
        emit manager.sigVideoWindowClosed(id);
    }
}

bool WindowManager::canClose() {
    // After a first click on "Quit", the program may still be waiting for the user's decision or for frames
    // to be written.
    if (m_impl->isAskingToClose)
        return false;
    // Reset on every return, so a refused attempt to quit can be repeated later.
    const QScopedValueRollback asking(m_impl->isAskingToClose, true);
    // The running operation may be waiting for the user to close an open dialog, and can't be stopped before
    // that. Nothing waits for progress dialogs.
    const QWidget* const dialog = QApplication::activeModalWidget();
    const bool canEnd = !dialog || qobject_cast<const QProgressDialog*>(dialog);
    return theApplication->operationManager()->canClose(canEnd);
}

bool WindowManager::closeAllWindows() {
    if (!canClose())
        return false;
    // `canClose` has reset the flag on returning. It is set again to block further attempts while
    // operations finish and the windows close.
    const QScopedValueRollback closing(m_impl->isAskingToClose, true);
    theApplication->operationManager()->finish();
    m_impl->isClosingAll = true;
    // Each successful `close` must lead to `onVideoWindowClosed`, which erases the front window.
    // Without that, this loop would never end.
    while (!m_impl->windows.empty())
        if (!m_impl->windows.front()->close())
            return false;
    return true;
}

bool WindowManager::isClosingAll() const {
    return m_impl->isClosingAll;
}

} // namespace Ostrel
