#pragma once

#include "common/data/frame.h"

#include <array>
#include <cstdint>
#include <memory>

namespace Ostrel {

/// Names a camera as long as the program runs; 0 names none.
using CameraKey = std::uint64_t;

/// What the hosts of modules ask of the cameras and operations above them. The managers
/// install an implementation, tests one of their own; this base knows no camera.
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

    /// As long as the answer lives, the camera doesn't acquire. Then it starts if it is wanted.
    [[nodiscard]] virtual std::shared_ptr<void> suspendAcquisition(CameraKey camera);

    /// Whether memory use is below the recording settings' limit.
    virtual bool checkMemoryLimit();
};

} // namespace Ostrel
