#pragma once

#include "application/engine/hosting/camera_services.h"
#include "common/system/timestamp.h"

#include <QWidget>

#include <map>
#include <memory>

namespace Ostrel {

class CameraWindow;
class WindowCameras;

/// The right pane's page with the pictures of the window's cameras, in tiles of equal size. While nothing is
/// running, it also reads the open recording's frames at the time line's current time.
class VideoArea : public QWidget {
    Q_OBJECT

public:
    explicit VideoArea(WindowCameras* cameras);
    ~VideoArea() override;

    void connectSignals();
    void disconnectSignals();

    WindowCameras* cameras() const;
    /// Returns the window of a camera, shown or hidden, or null if there is no such camera.
    CameraWindow* cameraWindow(CameraKey camera) const;
    std::map<CameraKey, CameraWindow*> cameraWindows() const;

    /// Sets the space between the pictures and around them, in pixels. A negative value restores the default.
    void setWindowSpacing(int spacing);
    /// Called when the user presses Escape anywhere in the window. Ends full screen or, if there is none,
    /// shows the bars of all pictures again.
    void onEscape();

    // The time of the displayed frames of a recording

    /// Called when the user moves the time line. The pictures follow, unless an operation is running, because
    /// that supplies the frames itself.
    void onFrameLocatorChanged(Common::Timestamp time);
    /// Sets the time of the displayed frames without reading any. Called when the running review has reached
    /// `time`, and for a new window.
    void onReviewTimeChanged(Common::Timestamp time);

signals:
    void sigVisibilityChanged(bool visible);
    /// Emitted when the user steps to another frame. The window manager moves the time line there.
    void sigTimeChosen(Common::Timestamp time);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
