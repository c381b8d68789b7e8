#pragma once

#include "application/widgets/load_icon.h"
#include <QPushButton>

namespace Ostrel {

inline void setButtonIcon(QPushButton* button, const QString& icon, const QString& toolTip) {
    button->setIcon(loadIcon(icon + ".ico"));
    button->setToolTip(toolTip);
    button->setAccessibleName(toolTip);
}

/// A small button that shows one of the program's icons.
inline QPushButton* iconButton(const QString& icon, const QString& toolTip) {
    auto* button = new QPushButton;
    setButtonIcon(button, icon, toolTip);
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // Otherwise, pressing Enter in a field of a dialog would click the button.
    button->setAutoDefault(false);
    return button;
}

} // namespace Ostrel
