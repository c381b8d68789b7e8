#include "application/widgets/tool_bar.h"

namespace Ostrel {

namespace {

constexpr char look[] = R"(
    QToolBar { border: none; spacing: 0px; padding: 1px; }
    QToolButton { border: 1px solid transparent; border-radius: 4px; }
    QToolButton:hover { background: #dcebf7; border-color: #a9cbe6; }
    QToolButton:checked, QToolButton:pressed { background: #c4dff3; border-color: #6ba6d6; }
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

} // namespace Ostrel
