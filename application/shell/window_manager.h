#pragma once

#include "application/shell/tiling.h"
#include "application/shell/video_window.h"

#include <QObject>

#include <memory>
#include <set>
#include <vector>

namespace Ostrel {

/// Manages all open video windows, one of which is the control window. Owned by the application. The windows
/// delete themselves after they are closed.
class WindowManager : public QObject {
    Q_OBJECT

public:
    WindowManager();
    ~WindowManager() override;

    VideoWindow* createWindow(const VideoWindow::Settings& settings);
    /// Opens the saved windows. Called when the program starts, after the cameras have been restored.
    void restoreWindows();

    /// The parent of all dialogs. Null if there is no control window.
    VideoWindow* controlWindow() const;
    /// Returns null if there is no window at this position.
    VideoWindow* videoWindow(unsigned position) const;
    std::vector<VideoWindow*> videoWindows() const;
    VideoWindow* windowNamed(const QString& name) const;
    QString uniqueWindowName() const;

    /// Returns the cameras that are visible in any window or, if `visible` is false, the live cameras that
    /// aren't visible in any window.
    std::set<CameraKey> visibleCameras(bool visible) const;

    /// Arranges the windows. On all monitors, they are always arranged in a grid.
    void tileWindows(bool allMonitors, TileArrangement arrangement);

    /// Returns true if the program may quit. If something is running, the user is asked first.
    bool canClose();
    /// Quits the program if `canClose` returns true. Returns true if all windows were closed.
    bool closeAllWindows();
    bool isClosingAll() const;

signals:
    void sigVisibleCameraSetChanged();
    /// Not emitted for the control window, or while all windows are being closed.
    void sigVideoWindowClosed(Ostrel::VideoWindow::Id id);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
