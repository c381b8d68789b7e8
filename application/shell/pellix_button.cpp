/*
 * Sets up a button of fixed size that doesn't take the keyboard focus and, having no text, uses
 * its tooltip as its accessible name.
 */
#include "application/shell/pellix_button.h"

#include "application/widgets/double_click_filter.h"
#include "application/widgets/load_icon.h"

#include <QIcon>

namespace Ostrel {

PellixButton::PellixButton(const QString& iconFile, const QString& toolTip, int size, bool checkable) {
    // Rounded down: a size of 50 gives an icon of 47.
    const int iconSize = int(size * 0.95);
    setIcon(loadIcon(iconFile));
    setIconSize({iconSize, iconSize});
    setToolTip(toolTip);
    setAccessibleName(toolTip);
    setFocusPolicy(Qt::NoFocus);
    setFixedSize(size, size);
    setCheckable(checkable);
    DoubleClickFilter::install(this);
}

} // namespace Ostrel
