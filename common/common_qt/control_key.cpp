/*
 * Asks for the current state of the Ctrl key, not that at the last event, and returns false
 * without a QGuiApplication.
 */
#include "common/system/system.h"

#include <QGuiApplication>

namespace Common::System {

bool isControlKeyDown() {
    return qobject_cast<QGuiApplication*>(QCoreApplication::instance()) &&
           QGuiApplication::queryKeyboardModifiers().testFlag(Qt::ControlModifier);
}

} // namespace Common::System
