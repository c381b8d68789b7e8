#pragma once

#include <QShortcut>

class QAbstractButton;
class QAction;

namespace Ostrel {

/// Returns the key sequence for `keys`, which are written as in tool tips, such as "Ctrl+Plus".
QKeySequence keySequence(QString keys);

// The functions below create keyboard shortcuts that work wherever in the window the focus is. Create each
// shortcut where its action is defined. It belongs to `window`, because a shortcut that belongs to a pane
// doesn't work while the pane is hidden.

/// Runs `action` when the user presses `keys`, for as long as `context` exists.
template <typename Action>
QShortcut* onKeys(const QString& keys, QWidget* window, const QObject* context, Action action) {
    return new QShortcut(keySequence(keys), window, context, action);
}

/// Makes `keys` click `button`, and adds them and `hint` to its tool tip. If the user is still typing in a
/// field, its new value is applied first, as with a mouse click.
QShortcut* addKeys(const QString& keys, QWidget* window, QAbstractButton* button, const QString& hint = {});
/// Makes `keys` trigger `action`, and adds them to its tool tip.
void addKeys(const QString& keys, QWidget* window, QAction* action);

} // namespace Ostrel
