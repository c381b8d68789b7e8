#pragma once

#include <QShortcut>

class QAbstractButton;
class QAction;

namespace Ostrel {

/// Of keys as tool tips name them: "Ctrl+Plus".
QKeySequence keySequence(QString keys);

// Both make keys of the window, heard wherever in it the focus is. The window itself owns them: those of a
// pane would do nothing while that is hidden.

template <typename Action>
QShortcut* onKeys(const QString& keys, QWidget* window, const QObject* context, Action action) {
    return new QShortcut(keySequence(keys), window, context, action);
}

/// The keys click the button, and stand in its tool tip, with the hint behind them.
QShortcut* addKeys(const QString& keys, QWidget* window, QAbstractButton* button, const QString& hint = {});
void addKeys(const QString& keys, QWidget* window, QAction* action);

} // namespace Ostrel
