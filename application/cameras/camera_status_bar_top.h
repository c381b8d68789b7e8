#pragma once

#include <QFrame>

class QAction;
class QLabel;

namespace Ostrel {

class StatusBarLabel;
class ToolBar;

/// The bar above a camera's picture, with the camera's state and buttons for its view.
class CameraStatusBarTop : public QFrame {
    Q_OBJECT

public:
    CameraStatusBarTop();

    /// `icon` is the path of an icon file. If it is empty, no icon is shown.
    void setIcon(const QString& icon);
    void setStatus(const QString& text);

    struct Zoom {
        double factor = 1;
        /// False if the display mode has no zoom.
        bool isPossible = true;
        /// Whether the picture is fitted into the window: by this window's own setting, and by the program's
        /// setting for all windows.
        bool isFitted = false;
        bool isAlwaysFitted = false;
        bool showsButtons = true;
    };
    void setZoom(const Zoom& zoom);

signals:
    void sigClicked();
    void sigSettings();
    void sigActions();
    void sigFit(bool fit);
    void sigNoZoom();
    void sigZoomIn();
    void sigZoomOut();
    void sigHide();

protected:
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    QLabel* const m_icon;
    QString m_iconName;
    StatusBarLabel* const m_status;
    StatusBarLabel* const m_zoom;
    ToolBar* const m_buttons;
    QAction* m_fit;
    QAction* m_noZoom;
    QAction* m_zoomIn;
    QAction* m_zoomOut;
};

} // namespace Ostrel
