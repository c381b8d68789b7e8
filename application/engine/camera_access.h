/*
 * Declares the link through which code that knows only `CameraServices` reaches the managers. It
 * adds no fields of its own, so it can be installed before the managers exist.
 */
#pragma once

#include "application/engine/hosting/camera_services.h"

namespace Ostrel {

/// Implements `CameraServices` with the application's managers. Installed by `Application::createManagers`.
class CameraAccess final : public CameraServices {
public:
    Common::FrameHandle readFrame(CameraKey camera, std::uint64_t frameNumber) override;
    int generalControl(CameraKey camera, std::uint16_t code, int value,
                       const std::array<std::intptr_t, 7>& arguments) override;
    void updateDriverSettings(CameraKey camera) override;
    void recreateEmbeddedDialog(CameraKey camera) override;
    bool isLive() override;
    std::shared_ptr<void> suspendAcquisition(CameraKey camera) override;
    bool checkMemoryLimit() override;
};

} // namespace Ostrel
