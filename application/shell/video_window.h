#pragma once

#include "application/engine/hosting/camera_services.h"

#include <QMainWindow>
#include <QVector>

#include <memory>
#include <set>

class QKeyEvent;

namespace Ostrel {

class BottomPane;
class LeftPane;
class RightPane;

/// A top-level window with cameras: the list of them in its left pane, their pictures in its
/// right pane. It knows which cameras it shows, which are selected and their order, and stores
/// that with its own place. The window manager makes it; it deletes itself once closed.
class VideoWindow : public QMainWindow {
    Q_OBJECT

public:
    /// Its place among the stored windows. It moves up when one before it closes.
    using Id = std::uint64_t;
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
    double liveFrameRateLimit() const;
    void setLiveFrameRateLimit(double framesPerSecond);
    bool liveFrameRateNoLimit() const;
    void setLiveFrameRateNoLimit(bool noLimit);
    /// Shows the camera alone on the whole screen; 0: the window as it was before.
    void setFullScreen(CameraKey camera);
    CameraKey fullScreenCamera() const;
    void showStatusMessage(const QString& text);
    void emitUpdateAutoFit(bool autoFit);

    // The selection, for recording. In the review perspective nothing changes it.

    std::set<CameraKey> selectedCameras() const;
    bool isCameraSelected(CameraKey camera) const;
    /// `exclusive` deselects all others.
    void selectCamera(CameraKey camera, bool exclusive);
    void selectCameras(const std::set<CameraKey>& cameras, bool exclusive);
    void selectCameraGroup(std::uint64_t group);
    void selectAllCameras();
    void deselectCamera(CameraKey camera);
    void deselectAllCameras();
    /// Whether a camera that comes is selected, as it was at the last start.
    bool wasCameraSelected(CameraKey camera) const;

    // The cameras shown, for each perspective

    std::set<CameraKey> visibleCameras() const;
    bool isCameraVisible(CameraKey camera) const;
    /// Camera 0 stands for the whole video area.
    void setCameraVisible(CameraKey camera, bool visible);
    void showAllCameras();
    void hideAllCameras();
    /// Exactly the group's.
    void showCameraGroup(std::uint64_t group);
    bool wasCameraHidden(CameraKey camera) const;

    // Their order

    QVector<CameraKey> cameraOrder() const;
    void setCameraOrder(const QVector<CameraKey>& order);
    /// Right behind another one; 0: to the front.
    void moveCamera(CameraKey camera, CameraKey after);

signals:
    void sigWindowClosing(Ostrel::VideoWindow* window);
    void sigSelectedCameraSetChanged();
    void sigVisibleCameraSetChanged();
    void sigLiveFrameRateNoLimitChanged(bool noLimit);
    void sigLiveFrameRateLimitChanged(double framesPerSecond);
    void sigMoved();
    void sigHotkeys(QKeyEvent* event);
    void sigUpdateAutoFit(bool autoFit);
    /// The user closes the control window.
    void sigRequestQuit();
    void sigCameraOrderChanged();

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
