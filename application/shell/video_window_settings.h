#pragma once

#include "application/shell/video_window.h"

#include <QRect>

namespace Ostrel {

/// What is stored of a video window.
struct VideoWindow::Settings {
    QString name = "Control Window";
    /// Almost the whole primary screen.
    QRect geometry;
    bool leftPaneVisible = true;
    bool bottomPaneVisible = true;
    double liveFrameRateLimit = 0;
    bool liveFrameRateNoLimit = true;
    bool maximized = true;
    bool minimized = false;
    unsigned leftPaneWidth = 325;
    std::set<CameraKey> selectedCameras;
    std::set<CameraKey> visibleCamerasRecord;
    std::set<CameraKey> visibleCamerasReview;
    int leftPaneActiveWidget = 0;
    int rightPaneActiveWidget = 0;
    bool control = true;
    QVector<CameraKey> cameraOrder;

    Settings();

    /// A key that the file lacks leaves its default. The cameras shown while recording are
    /// restored only when the user wants that, and only those that still exist.
    void load(Id id);
    void save(Id id) const;
};

} // namespace Ostrel
