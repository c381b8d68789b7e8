/*
 * Watches the show and hide events of the whole application through a filter on qApp and keeps a
 * map of the open dialogs. The first dialog hides the windows in the way, and they return once the
 * map is empty. The destructor closes the remaining entries, which undoes their cursor changes and
 * brings the hidden windows back.
 */
#include "application/shell/open_dialogs.h"

#include "application/shell/overview_wizard.h"
#include "application/shell/splash_screen.h"

#include <QApplication>
#include <QDialog>

namespace Ostrel {

namespace {

/// Returns true if the window stays on top of dialogs and could cover them.
bool isInTheWay(const QObject* window) {
    return qobject_cast<const SplashScreen*>(window) || qobject_cast<const OverviewWizard*>(window);
}

} // namespace

OpenDialogs::OpenDialogs() {
    qApp->installEventFilter(this);
}

OpenDialogs::~OpenDialogs() {
    while (!m_dialogs.empty())
        close(m_dialogs.begin()->first);
}

bool OpenDialogs::eventFilter(QObject* object, QEvent* event) {
    // Ignore spontaneous events: a minimized dialog is still open.
    if (event->type() == QEvent::Show && !event->spontaneous() && qobject_cast<QDialog*>(object) &&
        !isInTheWay(object))
        open(object);
    else if (event->type() == QEvent::Hide && !event->spontaneous())
        close(object);
    return false;
}

void OpenDialogs::open(QObject* dialog) {
    const QCursor* cursor = QGuiApplication::overrideCursor();
    const bool wasBusy = cursor && cursor->shape() == Qt::WaitCursor;
    // A dialog that is already in the map must not push a second cursor, because close() pops only
    // one. A dialog opened above another one finds the arrow, not the wait cursor, and so pushes
    // none.
    if (!m_dialogs.emplace(dialog, wasBusy).second)
        return;
    if (wasBusy)
        QGuiApplication::setOverrideCursor(Qt::ArrowCursor);
    for (QWidget* window : QApplication::topLevelWidgets())
        if (isInTheWay(window) && window->isVisible()) {
            // This sends a Hide event back through eventFilter() to close(), which ignores it
            // because the window isn't in the map.
            window->hide();
            m_hidden.emplace_back(window);
        }
}

void OpenDialogs::close(QObject* dialog) {
    const auto found = m_dialogs.find(dialog);
    if (found == m_dialogs.end())
        return;
    if (found->second)
        QGuiApplication::restoreOverrideCursor();
    m_dialogs.erase(found);
    if (!m_dialogs.empty())
        return;
    // The list is emptied before the windows are shown, so that events sent by show() can't change
    // it during the loop. A window deleted in the meantime has become null.
    for (const QPointer<QWidget>& window : std::exchange(m_hidden, {}))
        if (window)
            window->show();
}

} // namespace Ostrel
