/*
 * Supplies the texts of a vertical banner whose click shows the left pane of its window again.
 */
#include "application/shell/left_pane_banner.h"

#include "application/shell/video_window.h"

namespace Ostrel {

LeftPaneBanner::LeftPaneBanner(VideoWindow* window)
    : PaneBanner(Qt::Vertical, "Cameras and Groups", "Click to show cameras and groups",
                 [window] { window->setLeftPaneVisible(true); }) {}

} // namespace Ostrel
