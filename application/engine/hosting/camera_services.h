#pragma once

#include "common/data/frame.h"

#include <array>
#include <cstdint>
#include <memory>

namespace Ostrel {

/// Names a camera as long as the program runs; 0 names none.
using CameraKey = std::uint64_t;

/// What the hosts of modules need from the cameras and from running operations. The classes in `hosting/`
/// don't know the managers, so hosted modules reach the cameras through this interface.
///
/// `Application::createManagers` installs `CameraAccess`, and tests install their own implementation. This
/// base class is used if none is installed, and knows no cameras.
class CameraServices {
public:
    virtual ~CameraServices() = default;

    static CameraServices& instance();
    /// Null brings back the base.
    static void install(std::unique_ptr<CameraServices> services);

    // An unknown key raises "Invalid camera (key:…)".
    /// A frame of the recording that the camera reviews, decompressed.
    virtual Common::FrameHandle readFrame(CameraKey camera, std::uint64_t frameNumber);
    virtual int generalControl(CameraKey camera, std::uint16_t code, int value,
                               const std::array<std::intptr_t, 7>& arguments);
    /// The driver changed its configuration: store it with the camera.
    virtual void updateDriverSettings(CameraKey camera);
    /// Asks the camera's window for a new embedded settings widget.
    virtual void recreateEmbeddedDialog(CameraKey camera);

    /// Whether the program shows live cameras, not recordings.
    virtual bool isLive();

    /// Keeps the camera from acquiring until the returned object is destroyed. Afterwards, the camera starts
    /// again if a window shows it or a recording needs it.
    [[nodiscard]] virtual std::shared_ptr<void> suspendAcquisition(CameraKey camera);

    /// Whether memory use is below the recording settings' limit.
    virtual bool checkMemoryLimit();
};

} // namespace Ostrel
