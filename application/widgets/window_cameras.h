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
    /// The window's place among the stored ones.
    using WindowId = std::uint64_t;

    WindowCameras(WindowId window, bool isControlWindow);

    /// The cameras shown while recording are restored only when the user wants that, and only
    /// those that still exist.
    void load();
    void save() const;

    WindowId window() const { return m_window; }
    /// One before it has closed.
    void decrementWindowId() { --m_window; }
    /// The cameras that are selected in the control window are recorded.
    bool isControlWindow() const { return m_isControlWindow; }

    /// Follows the live cameras: forgets those that have gone, and gives new ones a place in the
    /// order.
    void update();

    // The selection. In the review perspective nothing changes it.

    std::set<CameraKey> selectedCameras() const { return m_selected; }
    bool isCameraSelected(CameraKey camera) const { return m_selected.contains(camera); }
    /// `exclusive` deselects all others.
    void selectCamera(CameraKey camera, bool exclusive);
    void selectCameras(const std::set<CameraKey>& cameras, bool exclusive);
    void selectCameraGroup(std::uint64_t group);
    void selectAllCameras();
    void deselectCamera(CameraKey camera);
    void deselectAllCameras();

    // The cameras shown, for each perspective

    /// What is seen: none while another page hides the pictures, in full screen one.
    std::set<CameraKey> visibleCameras() const;
    bool isCameraVisible(CameraKey camera) const { return shown().contains(camera); }
    /// Camera 0 stands for the whole video area.
    void setCameraVisible(CameraKey camera, bool visible);
    /// At once, so that they start side by side.
    void setCamerasVisible(const std::set<CameraKey>& cameras, bool visible);
    void showAllCameras();
    void hideAllCameras();
    /// Exactly the group's.
    void showCameraGroup(std::uint64_t group);

    /// Shows the camera alone on the whole screen; 0: the window as it was before.
    void setFullScreen(CameraKey camera);
    CameraKey fullScreenCamera() const { return m_fullScreenCamera; }

    // Their order

    QVector<CameraKey> cameraOrder() const { return m_order; }
    void setCameraOrder(const QVector<CameraKey>& order);
    /// Of the recording under review: as the live cameras of the same names.
    QVector<CameraKey> reviewCameraOrder() const;
    /// Right behind another one; 0: to the front.
    void moveCamera(CameraKey camera, CameraKey after);

signals:
    void sigSelectedCameraSetChanged();
    void sigVisibleCameraSetChanged();
    void sigCameraOrderChanged();
    /// Comes before that of the visible cameras: the window makes room first.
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
