#pragma once

#include "application/shell/tiling.h"
#include "application/shell/video_window.h"

#include <QObject>

#include <memory>
#include <set>
#include <vector>

namespace Ostrel {

/// All open video windows, one of which is the control window. Owned by the application; the
/// windows delete themselves once closed.
class WindowManager : public QObject {
    Q_OBJECT

public:
    WindowManager();
    ~WindowManager() override;

    VideoWindow* createWindow(const VideoWindow::Settings& settings);
    /// At start-up, once the cameras are there.
    void restoreWindows();

    /// Parent of all dialogs. Null when there is none.
    VideoWindow* controlWindow() const;
    /// Null beyond the last one.
    VideoWindow* videoWindow(unsigned position) const;
    std::vector<VideoWindow*> videoWindows() const;
    VideoWindow* windowNamed(const QString& name) const;
    QString uniqueWindowName() const;

    /// The cameras that some window shows, or the live ones that none shows.
    std::set<CameraKey> visibleCameras(bool visible) const;

    /// On all monitors always as a grid.
    void tileWindows(bool allMonitors, TileArrangement arrangement);

    /// Asks the user, if something runs: false when it is to go on.
    bool canClose();
    /// Quits, unless `canClose` says otherwise.
    bool closeAllWindows();
    bool isClosingAll() const;

signals:
    void sigVisibleCameraSetChanged();
    /// Not for the control window, nor while all are being closed.
    void sigVideoWindowClosed(Ostrel::VideoWindow::Id id);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
