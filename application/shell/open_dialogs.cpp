#include "application/shell/open_dialogs.h"

#include "application/shell/splash_screen.h"

#include <QApplication>
#include <QDialog>

namespace Ostrel {

namespace {

SplashScreen* visibleSplash() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* splash = qobject_cast<SplashScreen*>(window); splash && splash->isVisible())
            return splash;
    return nullptr;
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
    // A dialog that was only minimised is open all the time.
    if (event->type() == QEvent::Show && !event->spontaneous() && qobject_cast<QDialog*>(object))
        open(object);
    else if (event->type() == QEvent::Hide && !event->spontaneous())
        close(object);
    return false;
}

void OpenDialogs::open(QObject* dialog) {
    const QCursor* cursor = QGuiApplication::overrideCursor();
    const bool wasBusy = cursor && cursor->shape() == Qt::WaitCursor;
    if (!m_dialogs.emplace(dialog, wasBusy).second)
        return;
    if (wasBusy)
        QGuiApplication::setOverrideCursor(Qt::ArrowCursor);
    if (SplashScreen* splash = visibleSplash()) {
        splash->hide();
        m_splash = splash;
    }
}

void OpenDialogs::close(QObject* dialog) {
    const auto found = m_dialogs.find(dialog);
    if (found == m_dialogs.end())
        return;
    if (found->second)
        QGuiApplication::restoreOverrideCursor();
    m_dialogs.erase(found);
    if (m_dialogs.empty() && m_splash)
        std::exchange(m_splash, nullptr)->show();
}

} // namespace Ostrel
