#pragma once

#include "application/shell/video_window.h"

#include <QRect>

namespace Ostrel {

/// What is stored of a video window beside its cameras.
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
    /// The settings of GigE cameras need that much.
    unsigned leftPaneWidth = 390;
    int leftPaneActiveWidget = 0;
    int rightPaneActiveWidget = 0;
    bool control = true;

    Settings();

    /// A key that the file lacks leaves its default.
    void load(Id id);
    void save(Id id) const;
};

} // namespace Ostrel
