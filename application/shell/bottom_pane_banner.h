/*
 * Adapts PaneBanner to the bottom pane; the constructor does all the work.
 */
#pragma once

#include "application/shell/pane_banner.h"

namespace Ostrel {

class VideoWindow;

class BottomPaneBanner : public PaneBanner {
    Q_OBJECT

public:
    explicit BottomPaneBanner(VideoWindow* window);
};

} // namespace Ostrel
