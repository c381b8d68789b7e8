#pragma once

#include "application/shell/window_pane.h"

#include <memory>

namespace Ostrel {

class SettingsViewer;
class VideoArea;
class VideoWindow;

/// The pages of a video window's larger side. Those beside the pictures, and the tool bar that
/// chooses among them, are there in the control window only.
class RightPane : public WindowPane {
    Q_OBJECT

public:
    enum Page : int { Video = 0, ApplicationSettings = 1, Log = 2, Recordings = 3, Benchmark = 4 };

    /// Opens with the pictures.
    explicit RightPane(VideoWindow* window);
    ~RightPane() override;

    void connectSignals();
    void disconnectSignals();

    /// The left pane is enabled beside the pictures only.
    void setPage(Page page);
    void setToolBarVisible(bool visible);
    VideoArea* videoArea() const;
    /// Null until its page was first shown.
    SettingsViewer* settingsViewer() const;

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
