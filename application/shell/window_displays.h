#pragma once

#include "application/engine/displays.h"

namespace Ostrel {

class WindowManager;

/// Tells the engine what the video windows show.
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
