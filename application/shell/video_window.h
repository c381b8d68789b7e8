#pragma once

#include "application/widgets/window_cameras.h"

#include <QMainWindow>

#include <memory>

namespace Ostrel {

class BottomPane;
class LeftPane;
class RightPane;

/// A top-level window with cameras: the left pane lists them, the right pane shows their pictures.
///
/// One of the video windows is the control window. Only this window has the bottom pane, which records and
/// reviews, the tool bar that opens the program's other pages, and the buttons that manage cameras and
/// windows. Closing it quits the program.
///
/// A window saves its name, layout, size, position and cameras whenever they change (`WindowConfiguration`).
/// It is created by the window manager and deletes itself after it is closed.
class VideoWindow : public QMainWindow {
    Q_OBJECT

public:
    using Id = WindowCameras::WindowId;
    /// Defined in video_window_settings.h.
    struct Settings;

    /// Opens a saved window.
    explicit VideoWindow(Id id);
    /// Creates a new window and saves it.
    VideoWindow(Id id, const Settings& settings);
    ~VideoWindow() override;

    /// Connects the window and its panes to the signals of the application and its managers. Called once the
    /// window manager lists the window.
    void connectSignals();
    /// Called when the window closes. The closed window exists until the event loop deletes it, and must not
    /// react to signals in the meantime. Panes, lists and camera windows have the same pair of functions for
    /// this reason.
    void disconnectSignals();

    Id id() const;
    QString name() const;
    void setName(const QString& name);
    bool isControlWindow() const;
    /// The window's visible and selected cameras, and their order.
    WindowCameras* cameras() const;
    LeftPane* leftPane() const;
    RightPane* rightPane() const;
    /// Null unless this is the control window.
    BottomPane* bottomPane() const;

    // Layout. Changes are saved immediately.

    void setLeftPaneVisible(bool visible);
    void setBottomPaneVisible(bool visible);
    // Called by the panes when they show another page.
    void setLeftPaneActiveWidget(int page);
    void setRightPaneActiveWidget(int page);
    void showStatusMessage(const QString& text);

    bool eventFilter(QObject* object, QEvent* event) override;

signals:
    void sigWindowClosing(Ostrel::VideoWindow* window);
    /// Emitted when the user tries to close the control window. It only closes if the whole program can quit.
    void sigRequestQuit();

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
