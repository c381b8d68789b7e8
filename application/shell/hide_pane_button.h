#pragma once

#include "application/shell/video_window.h"
#include "application/widgets/load_icon.h"

#include <QPushButton>

namespace Ostrel {

/// The button that hides the bottom pane. Both pages of the pane have one.
class HidePaneButton : public QPushButton {
public:
    explicit HidePaneButton(VideoWindow* window) : QPushButton(loadIcon("down_arrow.ico"), {}) {
        setFocusPolicy(Qt::NoFocus);
        setToolTip("Hide the Pellix tools");
        setAccessibleName(toolTip());
        connect(this, &QPushButton::clicked, window, [window] { window->setBottomPaneVisible(false); });
    }
};

} // namespace Ostrel
