#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class SettingsViewer;
class VideoArea;
class VideoWindow;

/// The pages on the right side of a video window. Only the control window has other pages than the pictures,
/// and the tool bar that selects them.
class RightPane : public WindowPane {
    Q_OBJECT

public:
    enum Page : int { Video = 0, ApplicationSettings = 1, Log = 2, Recordings = 3, Benchmark = 4 };

    /// Shows the pictures first.
    explicit RightPane(VideoWindow* window);
    ~RightPane() override;

    void connectSignals();
    void disconnectSignals();

    /// Shows a page. The left pane is only enabled while the pictures are shown.
    void setPage(Page page);
    void setToolBarVisible(bool visible);
    VideoArea* videoArea() const;
    /// Null until the settings are first shown.
    SettingsViewer* settingsViewer() const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
