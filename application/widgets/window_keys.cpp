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
        // As at a click of the mouse, what is being typed counts: a camera's name, its exposure time.
        if (QWidget* field = window->focusWidget())
            field->clearFocus();
        button->click();
    });
}

void addKeys(const QString& keys, QWidget* window, QAction* action) {
    action->setToolTip(toolTipWith(action->toolTip(), keys));
    onKeys(keys, window, action, [action] {
        // A disabled one could still be triggered.
        if (action->isEnabled())
            action->trigger();
    });
}

} // namespace Ostrel
