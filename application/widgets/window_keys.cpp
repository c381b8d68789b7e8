#include "application/widgets/window_keys.h"

#include <QAbstractButton>
#include <QAction>

namespace Ostrel {

namespace {

QString toolTipWith(const QString& toolTip, const QString& keys) {
    return toolTip + " (" + keys + ')';
}

} // namespace

QKeySequence keySequence(QString keys) {
    return QKeySequence(keys.replace("Plus", "+").replace("Minus", "-"), QKeySequence::PortableText);
}

QShortcut* addKeys(const QString& keys, QWidget* window, QAbstractButton* button, const QString& hint) {
    button->setToolTip(toolTipWith(button->toolTip(), keys + hint));
    return onKeys(keys, window, button, [window, button] {
        if (!button->isEnabled())
            return;
        // If the user is still typing in a field, such as a camera's name or exposure time, apply its new
        // value first, as a mouse click would.
        if (QWidget* field = window->focusWidget())
            field->clearFocus();
        button->click();
    });
}

void addKeys(const QString& keys, QWidget* window, QAction* action) {
    action->setToolTip(toolTipWith(action->toolTip(), keys));
    onKeys(keys, window, action, [action] {
        // `trigger` also works for disabled actions.
        if (action->isEnabled())
            action->trigger();
    });
}

} // namespace Ostrel
