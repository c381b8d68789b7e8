#pragma once

#include "application/shell/video_window.h"

#include <QRect>

namespace Ostrel {

/// The saved settings of a video window, except its cameras.
struct VideoWindow::Settings {
    QString name = "Control Window";
    /// By default, almost the entire primary screen.
    QRect geometry;
    bool leftPaneVisible = true;
    bool bottomPaneVisible = true;
    double liveFrameRateLimit = 0;
    bool liveFrameRateNoLimit = true;
    bool maximized = true;
    bool minimized = false;
    /// The settings of GigE cameras need this width.
    unsigned leftPaneWidth = 390;
    int leftPaneActiveWidget = 0;
    int rightPaneActiveWidget = 0;
    bool control = true;

    Settings();

    /// Values that are missing in the file are set to their defaults.
    void load(Id id);
    void save(Id id) const;
};

} // namespace Ostrel
