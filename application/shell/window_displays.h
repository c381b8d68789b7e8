#pragma once

#include "application/engine/displays.h"

namespace Ostrel {

class WindowManager;

/// Implements the engine's `Displays` with the video windows: reports which cameras are shown and selected,
/// and finds the camera windows that receive their frames.
class WindowDisplays : public Displays {
    Q_OBJECT

public:
    explicit WindowDisplays(WindowManager& windows);

    std::set<CameraKey> selectedCameras() override;
    std::set<CameraKey> visibleCameras() override;
    std::vector<CameraDisplay*> displaysOf(CameraKey camera) override;
    void showAllCameras() override;

private:
    WindowManager& m_windows;
};

} // namespace Ostrel
