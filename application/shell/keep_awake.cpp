#include "application/shell/keep_awake.h"

#include "application/engine/application.h"
#include "application/engine/operation_manager.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>

namespace Ostrel {

namespace {

/// Name of a separate D-Bus connection for the requests. Desktops drop a request when its connection is
/// closed, even if the program has crashed. The connection is opened in advance, because connecting waits for
/// the bus, and a recording would miss its first frames.
constexpr char connectionName[] = "Ostrel keeps awake";

void connectToBus() {
    QDBusConnection::connectToBus(QDBusConnection::SessionBus, connectionName);
}

/// Requests that the desktop doesn't suspend the computer. A desktop has one of the two services. Doesn't
/// wait for their replies.
void inhibitSuspend() {
    const QString program = QCoreApplication::applicationName(), reason = "Recording or exporting";
    constexpr uint noWindow = 0, suspending = 4;
    const auto inhibit = [](const char* service, const char* path, const char* interface,
                            const QVariantList& arguments) {
        QDBusMessage call = QDBusMessage::createMethodCall(service, path, interface, "Inhibit");
        call.setArguments(arguments);
        QDBusConnection(connectionName).send(call);
    };
    inhibit("org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager",
            {program, noWindow, reason, suspending});
    inhibit("org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
            "org.freedesktop.PowerManagement.Inhibit", {program, reason});
}

} // namespace

KeepAwake::KeepAwake() {
    connectToBus();
    startTimer(1000);
}

KeepAwake::~KeepAwake() {
    QDBusConnection::disconnectFromBus(connectionName);
}

void KeepAwake::timerEvent(QTimerEvent*) {
    const OperationManager& operations = *theApplication->operationManager();
    const bool isBusy = operations.isRecordingOrWaiting() || operations.isExporting(0);
    if (std::exchange(m_isSuspendInhibited, isBusy) == isBusy)
        return;
    if (isBusy) {
        inhibitSuspend();
        return;
    }
    QDBusConnection::disconnectFromBus(connectionName);
    connectToBus();
}

} // namespace Ostrel
