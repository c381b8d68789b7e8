#pragma once

#include "application/engine/hosting/camera_services.h"

#include <QObject>
#include <QVector>

#include <set>

namespace Ostrel {

/// The cameras of one video window: which of them are shown, which are selected, their order, and the one in
/// full screen.
///
/// The video window owns this object, saves it, and hides its panes and bars during full screen. The lists
/// and pictures in the window change it and follow its signals. They are given this object instead of the
/// `VideoWindow`, because only `application/shell` may depend on that class.
class WindowCameras : public QObject {
    Q_OBJECT

public:
    /// The window's position among the saved windows.
    using WindowId = std::uint64_t;

    WindowCameras(WindowId window, bool isControlWindow);

    /// Loads the saved state. The cameras shown in the record perspective are only restored if the user has
    /// enabled this in the settings, and only those that still exist.
    void load();
    void save() const;

    WindowId window() const { return m_window; }
    /// Called when a window at an earlier position is closed, because this one then moves up by one position.
    void decrementWindowId() { --m_window; }
    /// Returns true for the control window. The cameras selected there are the ones that are recorded.
    bool isControlWindow() const { return m_isControlWindow; }

    /// Updates the selection, the visible cameras and the order after the list of live cameras has changed.
    /// New cameras are added at the end of the order.
    void update();

    // The selection. It can't be changed in the review perspective.

    std::set<CameraKey> selectedCameras() const { return m_selected; }
    bool isCameraSelected(CameraKey camera) const { return m_selected.contains(camera); }
    /// Selects `camera`, and deselects all others if `exclusive` is true.
    void selectCamera(CameraKey camera, bool exclusive);
    void selectCameras(const std::set<CameraKey>& cameras, bool exclusive);
    void selectCameraGroup(std::uint64_t group);
    void selectAllCameras();
    void deselectCamera(CameraKey camera);
    void deselectAllCameras();

    // The cameras shown, separately for each perspective

    /// Returns the cameras whose pictures the user can see. In full screen, this is only one camera. In the
    /// record perspective, the set is empty while another page hides the pictures.
    std::set<CameraKey> visibleCameras() const;
    bool isCameraVisible(CameraKey camera) const { return shown().contains(camera); }
    /// Shows or hides a camera. Camera 0 stands for the entire video area.
    void setCameraVisible(CameraKey camera, bool visible);
    /// Shows or hides several cameras in one step, so that they start in parallel.
    void setCamerasVisible(const std::set<CameraKey>& cameras, bool visible);
    void showAllCameras();
    void hideAllCameras();
    /// Shows the cameras of a group and hides all others.
    void showCameraGroup(std::uint64_t group);

    /// Shows only `camera`, in full screen. 0 returns to the previous view.
    void setFullScreen(CameraKey camera);
    CameraKey fullScreenCamera() const { return m_fullScreenCamera; }

    // The order of the cameras

    QVector<CameraKey> cameraOrder() const { return m_order; }
    void setCameraOrder(const QVector<CameraKey>& order);
    /// Returns the order of the cameras in the recording under review. It is the same as that of the live
    /// cameras with the same names.
    QVector<CameraKey> reviewCameraOrder() const;
    /// Moves `camera` directly after the camera `after`, or to the front if `after` is 0.
    void moveCamera(CameraKey camera, CameraKey after);

signals:
    void sigSelectedCameraSetChanged();
    void sigVisibleCameraSetChanged();
    void sigCameraOrderChanged();
    /// Emitted before `sigVisibleCameraSetChanged`, so that the window hides or shows its panes and bars
    /// first.
    void sigFullScreenChanged();

private:
    const std::set<CameraKey>& shown() const;
    void setShown(std::set<CameraKey> cameras);
    void setSelected(std::set<CameraKey> cameras);

    WindowId m_window;
    const bool m_isControlWindow;
    std::set<CameraKey> m_selected;
    std::set<CameraKey> m_shownInRecord;
    std::set<CameraKey> m_shownInReview;
    QVector<CameraKey> m_order;
    CameraKey m_fullScreenCamera = 0;
    bool m_isVideoAreaShown = true;
};

} // namespace Ostrel
