/*
 * Answers the engine's questions about displayed cameras by forwarding each call to the window
 * manager or its control window. No state is kept here besides that reference, so the answers
 * reflect the windows that are open at the moment of the call.
 */
#include "application/shell/window_displays.h"

#include "application/cameras/camera_window.h"
#include "application/cameras/video_area.h"
#include "application/shell/right_pane.h"
#include "application/shell/window_manager.h"

namespace Ostrel {

WindowDisplays::WindowDisplays(WindowManager& windows) : m_windows(windows) {
    connect(&windows, &WindowManager::sigVisibleCameraSetChanged, this, &Displays::sigVisibleCamerasChanged);
}

std::set<CameraKey> WindowDisplays::selectedCameras() {
    const VideoWindow* control = m_windows.controlWindow();
    return control ? control->cameras()->selectedCameras() : std::set<CameraKey>();
}

std::set<CameraKey> WindowDisplays::visibleCameras() {
    return m_windows.visibleCameras(true);
}

// The result has one entry for each window that shows the camera, and is empty if none does.
std::vector<CameraDisplay*> WindowDisplays::displaysOf(CameraKey camera) {
    std::vector<CameraDisplay*> displays;
    for (const VideoWindow* window : m_windows.videoWindows())
        if (CameraWindow* display = window->rightPane()->videoArea()->cameraWindow(camera))
            displays.push_back(display);
    return displays;
}

void WindowDisplays::showAllCameras() {
    if (VideoWindow* control = m_windows.controlWindow())
        control->cameras()->showAllCameras();
}

} // namespace Ostrel
