/*
 * A click on this horizontal banner shows the window's bottom pane again, so `window` must outlive
 * the banner.
 */
#include "application/shell/bottom_pane_banner.h"

#include "application/shell/video_window.h"

namespace Ostrel {

BottomPaneBanner::BottomPaneBanner(VideoWindow* window)
    : PaneBanner(Qt::Horizontal, "Pellix Tools", "Click to show Pellix tools",
                 [window] { window->setBottomPaneVisible(true); }) {}

} // namespace Ostrel
