/*
 * Sets up the frame, focus and size behavior shared by the panes.
 */
#include "application/shell/window_pane.h"

namespace Ostrel {

WindowPane::WindowPane() {
    setObjectName("WindowPane");
    setFrameStyle(QFrame::StyledPanel);
    setLineWidth(6);
    setFocusPolicy(Qt::StrongFocus);
    setContextMenuPolicy(Qt::PreventContextMenu);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    setStyleSheet("QFrame#WindowPane {color: darkgray}");
    // An explicitly hidden pane stays hidden when its window is shown.
    hide();
}

} // namespace Ostrel
