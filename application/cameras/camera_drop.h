#pragma once

#include "application/engine/hosting/camera_services.h"

#include <optional>

class QDragEnterEvent;
class QDropEvent;
class QMimeData;

namespace Ostrel {

class WindowCameras;

/// Lets the user drag a camera's entry out of the list of all cameras, or, with the group's
/// key, out of a group. It begins once the caller has returned: the drop may delete the entry.
/// To be called once for each press of the mouse.
void startCameraDrag(WindowCameras* cameras, CameraKey camera, std::optional<std::uint64_t> group);

/// What a dragged camera carries.
QMimeData* cameraDragData(CameraKey camera, std::optional<std::uint64_t> group);

/// What happens to a dragged camera where it is dropped.
class CameraDrop {
public:
    enum Action : int { None = 0, Move = 1, Add = 2, Remove = 3, Transfer = 4 };

    /// Dropped on a camera's entry, or with camera 0 on a list; in a group with its key.
    CameraDrop(const QMimeData* data, WindowCameras* cameras, std::optional<std::uint64_t> targetGroup,
               CameraKey targetCamera);

    Action action() const { return m_action; }
    bool isAccepted() const { return m_action != None; }
    /// Whether it succeeded.
    bool perform();

    // The two events of a widget on which cameras can be dropped.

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
