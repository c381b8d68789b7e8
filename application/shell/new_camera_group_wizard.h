#pragma once

#include <memory>

namespace Ostrel {

class VideoWindow;

/// Guides the user through creating a camera group, which initially contains the window's selected cameras.
/// Each object can be used only once.
class NewCameraGroupWizard {
public:
    explicit NewCameraGroupWizard(VideoWindow* window);
    ~NewCameraGroupWizard();

    /// Returns true if a group was created.
    bool exec();

private:
    class Wizard;
    std::unique_ptr<Wizard> m_wizard;
};

} // namespace Ostrel
