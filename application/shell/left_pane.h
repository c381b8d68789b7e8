#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class VideoWindow;

/// The pages at the left of a video window: its cameras, its settings, and in the control
/// window the export. There it also switches the perspective, and makes and deletes cameras.
class LeftPane : public WindowPane {
    Q_OBJECT

public:
    enum Page : int { Cameras = 0, Settings = 1, Export = 2 };

    /// Opens with the cameras.
    explicit LeftPane(VideoWindow* window);
    ~LeftPane() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
