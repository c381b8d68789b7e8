/*
 * Finds out whether dialogs are possible, and supplies Qt's application object if the host has
 * none. The kind of object matters: without a screen it is a plain `QCoreApplication`, which fails
 * the cast in `canShowDialogs`.
 */
#include "supplementary/devicedrivers/common/screen.h"

#include <QApplication>
#include <QThread>

#include <algorithm>

namespace DeviceDriver {

bool canShowDialogs() {
    const auto* application = qobject_cast<QApplication*>(QCoreApplication::instance());
    return application && application->thread() == QThread::currentThread();
}

void ensureApplication() {
    if (QCoreApplication::instance())
        return;
    // Qt keeps references to the argument count and the arguments, so they must live as long as
    // the application object.
    static char name[] = "driver";
    static char* arguments[] = {name, nullptr};
    static int count = 1;
    // Without a screen, creating a `QApplication` would terminate the process.
    const char* const screens[] = {"DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"};
    const bool isThere = std::any_of(std::begin(screens), std::end(screens), [](const char* variable) {
        return !qEnvironmentVariableIsEmpty(variable);
    });
    static const QCoreApplication* const application =
        isThere ? new QApplication(count, arguments) : new QCoreApplication(count, arguments);
    Q_UNUSED(application);
}

} // namespace DeviceDriver
