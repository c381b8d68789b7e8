#include "application/shell/video_window_settings.h"

#include "application/widgets/window_configuration.h"

#include <QGuiApplication>
#include <QScreen>

#include <algorithm>

namespace Ostrel {

namespace {

/// Height of the title bar, which is above the window's own area. If the title bar isn't visible, the user
/// can't move the window.
constexpr int titleHeight = 30;

/// Returns the screen at a position in physical pixels. Measured in these, adjacent screens touch each other.
/// In Qt's points, which can be several pixels wide, there are gaps between them.
const QScreen* screenAtPixel(const QPoint& pixel) {
    for (const QScreen* screen : QGuiApplication::screens())
        if (QRect(screen->geometry().topLeft(), screen->size() * screen->devicePixelRatio()).contains(pixel))
            return screen;
    return nullptr;
}

/// Moves a window into view, and reduces its size if necessary. Its previous screen may no longer exist, or
/// may have been replaced by a smaller one.
QRect movedIntoView(QRect window) {
    // The saved position is in points.
    const QScreen* screen = QGuiApplication::screenAt(window.center());
    if (screen) {
        const QPoint origin = screen->geometry().topLeft();
        const QPoint corner = origin + (window.topLeft() - origin) * screen->devicePixelRatio();
        const QScreen* above = screenAtPixel(corner);
        const bool hasTitle = above && corner.y() > above->geometry().top();
        // The window may span several screens.
        if (hasTitle && screen->virtualGeometry().contains(window))
            return window;
    } else {
        screen = QGuiApplication::screenAt(window.topLeft());
    }
    if (!screen)
        screen = QGuiApplication::primaryScreen();
    const QRect availableArea = screen->availableGeometry().adjusted(0, titleHeight, 0, 0);
    window.setSize(window.size().boundedTo(availableArea.size()));
    window.moveLeft(
        std::clamp(window.left(), availableArea.left(), availableArea.right() + 1 - window.width()));
    window.moveTop(
        std::clamp(window.top(), availableArea.top(), availableArea.bottom() + 1 - window.height()));
    return window;
}

} // namespace

VideoWindow::Settings::Settings()
    : geometry(QGuiApplication::primaryScreen()->availableGeometry().adjusted(10, titleHeight, 0, 0)) {}

void VideoWindow::Settings::load(Id id) {
    *this = {};
    const WindowConfiguration file(id);
    name = file.value("Name", name).toString();
    control = file.value("Control", control).toBool();
    geometry = movedIntoView(file.value("Last_Known_Geometry", geometry).toRect());
    leftPaneVisible = file.value("Left_Pane_Visible", leftPaneVisible).toBool();
    bottomPaneVisible = file.value("Bottom_Pane_Visible", bottomPaneVisible).toBool();
    liveFrameRateLimit = file.value("Live_Frame_Rate_Limit", liveFrameRateLimit).toDouble();
    liveFrameRateNoLimit = file.value("Live_Frame_Rate_No_Limit", liveFrameRateNoLimit).toBool();
    maximized = file.value("Maximized", maximized).toBool();
    minimized = file.value("Minimized", minimized).toBool();
    leftPaneWidth = file.value("Left_Pane_Width", leftPaneWidth).toUInt();
    leftPaneActiveWidget = file.value("LeftPane/Active_Widget", leftPaneActiveWidget).toInt();
    rightPaneActiveWidget = file.value("RightPane/Active_Widget", rightPaneActiveWidget).toInt();
}

void VideoWindow::Settings::save(Id id) const {
    WindowConfiguration file(id);
    file.setValue("Name", name);
    file.setValue("Control", control);
    file.setValue("Left_Pane_Visible", leftPaneVisible);
    file.setValue("Bottom_Pane_Visible", bottomPaneVisible);
    file.setValue("Live_Frame_Rate_Limit", liveFrameRateLimit);
    file.setValue("Live_Frame_Rate_No_Limit", liveFrameRateNoLimit);
    file.setValue("Last_Known_Geometry", geometry);
    file.setValue("Maximized", maximized);
    file.setValue("Minimized", minimized);
    file.setValue("Left_Pane_Width", leftPaneWidth);
    file.setValue("LeftPane/Active_Widget", leftPaneActiveWidget);
    file.setValue("RightPane/Active_Widget", rightPaneActiveWidget);
}

} // namespace Ostrel
