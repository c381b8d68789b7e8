#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class VideoWindow;

/// The pages on the left side of a video window: its cameras, its settings and, in the control window, the
/// export. There, the pane also switches the perspective, and creates and deletes cameras.
class LeftPane : public WindowPane {
    Q_OBJECT

public:
    enum Page : int { Cameras = 0, Settings = 1, Export = 2 };

    /// Shows the cameras first.
    explicit LeftPane(VideoWindow* window);
    ~LeftPane() override;

    void connectSignals();
    void disconnectSignals();

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
