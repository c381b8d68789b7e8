#pragma once

#include "application/engine/hosting/camera_services.h"

#include <memory>

namespace Ostrel {

/// Guides the user through creating a camera: its name, model and compression. The wizard opens over the
/// control window. Each object can be used only once.
class NewCameraWizard {
public:
    explicit NewCameraWizard(bool startedAtStartup);
    ~NewCameraWizard();

    /// Returns the new camera, or 0 if none was created.
    CameraKey exec();

private:
    class Wizard;
    std::unique_ptr<Wizard> m_wizard;
};

} // namespace Ostrel
