#include "application/widgets/tool_bar.h"

#include <QKeyEvent>

namespace Ostrel {

namespace {

constexpr char look[] = R"(
    QToolBar { border: none; spacing: 0px; padding: 1px; }
    QToolButton { border: 1px solid transparent; border-radius: 4px; }
    QToolButton:hover { background: #dcebf7; border-color: #a9cbe6; }
    QToolButton:checked, QToolButton:pressed { background: #c4dff3; border-color: #6ba6d6; }
    QToolButton:focus { border: 2px solid #1a5fb4; }
)";

}

ToolBar::ToolBar(int iconSize) {
    setStyleSheet(look);
    setIconSize({iconSize, iconSize});
    setMovable(false);
    setFloatable(false);
}

void ToolBar::addGap(int width) {
    auto* gap = new QWidget;
    gap->setMinimumWidth(width);
    addWidget(gap);
}

void ToolBar::addStretch() {
    auto* stretch = new QWidget;
    stretch->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    addWidget(stretch);
}

/// Leaves the arrow keys to the widgets around the tool bar, because they step through a recording regardless
/// of which button has the focus.
bool ToolBar::eventFilter(QObject* button, QEvent* event) {
    if (event->type() != QEvent::KeyPress)
        return QToolBar::eventFilter(button, event);
    const int key = static_cast<QKeyEvent*>(event)->key();
    const bool isArrow =
        key == Qt::Key_Left || key == Qt::Key_Right || key == Qt::Key_Up || key == Qt::Key_Down;
    if (isArrow)
        // Qt passes ignored key events on to the parent widgets.
        event->ignore();
    return isArrow;
}

} // namespace Ostrel
