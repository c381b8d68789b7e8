/*
 * Records with a fake camera and checks that the desktop is asked to stay awake just for that
 * time. The test starts a private D-Bus daemon and points the session bus variable to it, and
 * Desktop answers there as the session manager. Its slot stores a request under the sender's
 * connection name, and the entry goes when that name leaves the bus. The test polls this map after
 * each start and stop of a recording.
 */
#include "application/shell/keep_awake.h"

#include "application/engine/operation_manager.h"
#include "tests/application/engine/recording/recorded_frames.h"
#include "tests/application/shell/running_program.h"
#include "tests/modules/fake_export_filter.h"
#include "tests/modules/fake_modules.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <QDBusConnection>
#include <QDBusContext>
#include <QDBusMessage>
#include <QDBusServiceWatcher>
#include <QProcess>
#include <QTemporaryDir>

using namespace Ostrel;

namespace {

/// The desktop's session manager. It drops each request when the connection that sent it is closed.
class Desktop : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.SessionManager")

public:
    explicit Desktop(const QString& address)
        : m_bus(QDBusConnection::connectToBus(address, "desktop")),
          m_leaving("", m_bus, QDBusServiceWatcher::WatchForUnregistration) {
        m_bus.registerObject("/org/gnome/SessionManager", this, QDBusConnection::ExportAllSlots);
        m_bus.registerService("org.gnome.SessionManager");
        connect(&m_leaving, &QDBusServiceWatcher::serviceUnregistered, this,
                [this](const QString& program) { inhibitors.remove(program); });
    }
    ~Desktop() override { QDBusConnection::disconnectFromBus("desktop"); }

    QMap<QString, QString> inhibitors;

public slots:
    uint Inhibit(const QString& program, uint, const QString& reason, uint what) {
        // The sender's unique connection name is the key. The same name is watched and later
        // passed to the handler that removes the entry. message() is valid only while a D-Bus call
        // is being handled.
        inhibitors[message().service()] = QString("%1: %2 (%3)").arg(program, reason).arg(what);
        m_leaving.addWatchedService(message().service());
        return 1;
    }

private:
    QDBusConnection m_bus;
    // Declared after m_bus, which it needs when it is constructed.
    QDBusServiceWatcher m_leaving;
};

} // namespace

TEST(KeepAwake, InhibitsSuspendOnlyWhileRecording) {
    QProcess bus;
    bus.start("dbus-daemon", {"--session", "--nofork", "--print-address"});
    ASSERT_TRUE(bus.waitForReadyRead());
    const QByteArray address = bus.readLine().trimmed();
    // A null value means that the variable wasn't set, so at the end it is removed again instead
    // of being set to an empty string.
    const QByteArray before = qgetenv("DBUS_SESSION_BUS_ADDRESS");
    qputenv("DBUS_SESSION_BUS_ADDRESS", address);
    const QTemporaryDir folder;
    {
        // The objects in this block are destroyed before the daemon is killed, so they can still
        // use the bus while they shut down.
        Desktop desktop(address);
        const RunningProgram program;
        Application::RecordSettings settings = theApplication->recordSettings();
        settings.FileSinkSettings = {{"fake export filter", folder.path(), 0, false, false}};
        settings.MemoryLimit = 100;
        theApplication->setRecordSettings(settings);
        fakeExportFilter.reset();
        fakeCamera("A").setFormat(RecordedFrames::dataType());
        program.addCamera("A");
        program.control().cameras()->selectAllCameras();
        OperationManager& operations = *theApplication->operationManager();
        const KeepAwake keepAwake;
        // The second pass shows that a new request is made after the first one was dropped.
        for (int time = 0; time < 2; ++time) {
            EXPECT_TRUE(desktop.inhibitors.isEmpty());
            operations.startRecording();
            EXPECT_TRUE(waitFor([&] { return !desktop.inhibitors.isEmpty(); }));
            EXPECT_EQ(desktop.inhibitors.first(),
                      QCoreApplication::applicationName() + ": Recording or exporting (4)");
            operations.stop(false);
            EXPECT_TRUE(waitFor([&] { return desktop.inhibitors.isEmpty(); }));
        }
    }
    before.isNull() ? qunsetenv("DBUS_SESSION_BUS_ADDRESS") : qputenv("DBUS_SESSION_BUS_ADDRESS", before);
    bus.kill();
    bus.waitForFinished();
}

#include "keep_awake_test.moc"
