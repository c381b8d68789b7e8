#pragma once

#include <memory>

namespace Ostrel {

class VideoWindow;

/// Guides the user to a new camera group, which starts with the window's selected cameras.
/// Made for one run.
class NewCameraGroupWizard {
public:
    explicit NewCameraGroupWizard(VideoWindow* window);
    ~NewCameraGroupWizard();

    /// Whether a group was made.
    bool exec();

private:
    class Wizard;
    std::unique_ptr<Wizard> m_wizard;
};

} // namespace Ostrel
