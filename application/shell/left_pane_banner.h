/*
 * Declares the clickable banner that brings back the left pane.
 */
#pragma once

#include "application/shell/pane_banner.h"

namespace Ostrel {

class VideoWindow;

class LeftPaneBanner : public PaneBanner {
    Q_OBJECT

public:
    explicit LeftPaneBanner(VideoWindow* window);
};

} // namespace Ostrel
