#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class FrameLocator;
class VideoWindow;

/// The pane at the bottom of the control window. It records in the record perspective, and plays recordings
/// in the review perspective.
class BottomPane : public WindowPane {
    Q_OBJECT

public:
    explicit BottomPane(VideoWindow* window);
    ~BottomPane() override;

    void connectSignals();
    void disconnectSignals();

    /// Enables the controls that can be used. This depends on the visible and selected cameras, and on what
    /// is running.
    void updateControls();
    /// Called when the pictures are shown or hidden. While they are hidden, the user can't record or review.
    void setVideoAreaVisible(bool visible);
    FrameLocator* frameLocator() const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
