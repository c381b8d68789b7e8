#pragma once

#include "application/engine/hosting/camera_services.h"

#include <optional>

class QDragEnterEvent;
class QDropEvent;
class QMimeData;

namespace Ostrel {

class WindowCameras;

/// Lets the user drag a camera's entry out of the list of all cameras or, if `group` is set, out of that
/// group's list. The drag starts after the caller has returned, because dropping the camera may delete the
/// entry. Call this only once for each mouse press.
void startCameraDrag(WindowCameras* cameras, CameraKey camera, std::optional<std::uint64_t> group);

/// Returns the data attached to a dragged camera.
QMimeData* cameraDragData(CameraKey camera, std::optional<std::uint64_t> group);

/// Determines what happens when a dragged camera is dropped, and does it.
class CameraDrop {
public:
    enum Action : int { None = 0, Move = 1, Add = 2, Remove = 3, Transfer = 4 };

    /// `targetCamera` is the entry on which the camera is dropped, or 0 if it is dropped on a list.
    /// `targetGroup` is the key of the group that the target belongs to. It isn't set in the list of all
    /// cameras.
    CameraDrop(const QMimeData* data, WindowCameras* cameras, std::optional<std::uint64_t> targetGroup,
               CameraKey targetCamera);

    Action action() const { return m_action; }
    bool isAccepted() const { return m_action != None; }
    /// Returns true on success.
    bool perform();

    // Event handlers for widgets on which cameras can be dropped

    void onEnter(QDragEnterEvent* event) const;
    void onDrop(QDropEvent* event);

private:
    WindowCameras* const m_cameras;
    const std::optional<std::uint64_t> m_targetGroup;
    const CameraKey m_targetCamera;
    std::optional<std::uint64_t> m_sourceGroup;
    CameraKey m_camera = 0;
    Action m_action = None;

    bool read(const QMimeData& data);
    Action evaluate() const;
};

} // namespace Ostrel
