#pragma once

#include "application/widgets/window_cameras.h"

#include <QMainWindow>

#include <memory>

namespace Ostrel {

class BottomPane;
class LeftPane;
class RightPane;

/// A top-level window with cameras: the list of them in its left pane, their pictures in its
/// right pane. It stores its look, its place and its cameras. The window manager makes it; it
/// deletes itself once closed.
class VideoWindow : public QMainWindow {
    Q_OBJECT

public:
    using Id = WindowCameras::WindowId;
    /// video_window_settings.h
    struct Settings;

    /// As it is stored.
    explicit VideoWindow(Id id);
    /// A new one, which is stored.
    VideoWindow(Id id, const Settings& settings);
    ~VideoWindow() override;

    /// Once it is registered; with the panes' own signals.
    void connectSignals();
    void disconnectSignals();

    Id id() const;
    QString name() const;
    void setName(const QString& name);
    bool isControlWindow() const;
    /// Those it shows, those that are selected, and their order.
    WindowCameras* cameras() const;
    LeftPane* leftPane() const;
    RightPane* rightPane() const;
    /// Null for all but the control window.
    BottomPane* bottomPane() const;

    // Its look. What changes is stored at once.

    void setLeftPaneVisible(bool visible);
    void setBottomPaneVisible(bool visible);
    // The pages that the panes show.
    void setLeftPaneActiveWidget(int page);
    void setRightPaneActiveWidget(int page);
    void showStatusMessage(const QString& text);

    bool eventFilter(QObject* object, QEvent* event) override;

signals:
    void sigWindowClosing(Ostrel::VideoWindow* window);
    /// The user closes the control window.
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
