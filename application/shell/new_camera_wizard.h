#pragma once

#include "application/engine/hosting/camera_services.h"

#include <memory>

namespace Ostrel {

/// Guides the user to a new camera: its name, model and compression. Made for one run, over
/// the control window.
class NewCameraWizard {
public:
    explicit NewCameraWizard(bool startedAtStartup);
    ~NewCameraWizard();

    /// The new camera; 0 when there is none.
    CameraKey exec();

private:
    class Wizard;
    std::unique_ptr<Wizard> m_wizard;
};

} // namespace Ostrel
