#pragma once

#include "common/data/frame.h"

#include <array>
#include <cstdint>
#include <memory>

namespace Ostrel {

/// Identifies a camera. 0: no camera.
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
    /// Null restores the base class.
    static void install(std::unique_ptr<CameraServices> services);

    // The following four functions throw "Invalid camera (key:…)" for an unknown key.

    /// Reads a frame of a review camera and decompresses it.
    virtual Common::FrameHandle readFrame(CameraKey camera, std::uint64_t frameNumber);
    virtual int generalControl(CameraKey camera, std::uint16_t code, int value,
                               const std::array<std::intptr_t, 7>& arguments);
    /// Stores the driver's configuration with the camera. Called when the driver has changed it.
    virtual void updateDriverSettings(CameraKey camera);
    /// Makes the camera's window replace the driver's embedded settings widget.
    virtual void recreateEmbeddedDialog(CameraKey camera);

    /// Returns true if the program shows live cameras, and false if it shows recordings.
    virtual bool isLive();

    /// Keeps the camera from acquiring until the returned object is destroyed. Afterwards, the camera starts
    /// again if a window shows it or a recording needs it.
    [[nodiscard]] virtual std::shared_ptr<void> suspendAcquisition(CameraKey camera);

    /// Returns true if less memory is in use than the recording settings allow.
    virtual bool checkMemoryLimit();
};

} // namespace Ostrel
