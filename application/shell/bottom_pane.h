#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class FrameLocator;
class VideoWindow;

/// The strip along the bottom of the control window: records in the record perspective, reviews
/// recordings in the other.
class BottomPane : public WindowPane {
    Q_OBJECT

public:
    explicit BottomPane(VideoWindow* window);
    ~BottomPane() override;

    void connectSignals();
    void disconnectSignals();

    /// What can be clicked depends on the cameras shown and selected, and on what runs.
    void updateControls();
    /// The pictures are shown; without them there is nothing to record or to review.
    void setVideoAreaVisible(bool visible);
    FrameLocator* frameLocator() const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
