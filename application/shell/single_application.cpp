#include "application/shell/single_application.h"

#include "application/engine/application.h"
#include "application/engine/status_messages.h"

#include <QCryptographicHash>
#include <QDataStream>
#include <QFile>
#include <QFileInfo>
#include <QLocalServer>
#include <QLocalSocket>
#include <QMessageBox>
#include <QPointer>
#include <QStandardPaths>
#include <QThread>

#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace Ostrel {

namespace {

/// Returns the path of the socket that belongs to the primary process of this configuration folder. It is in
/// the user's runtime folder, where no cleanup deletes it and no other user can create it first.
QString serverPath() {
    const QByteArray folder = Application::directory(Application::Config).toUtf8();
    QString runtimeFolder = "/run/user/" + QString::number(::getuid());
    // Services and "su -" don't set this variable.
    if (!qEnvironmentVariableIsEmpty("XDG_RUNTIME_DIR") || !QFileInfo(runtimeFolder).isWritable())
        runtimeFolder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    return runtimeFolder + "/ostrel-" +
           QCryptographicHash::hash(folder, QCryptographicHash::Sha256).toHex().left(16);
}

} // namespace

struct SingleApplication::Impl {
    ~Impl() { ::close(lock); }

    /// Held until the process ends. The system releases the lock regardless of how this happens, so a process
    /// that has crashed never keeps it.
    int lock = -1;
    bool isPrimary = false;
    QLocalServer server;
    QPointer<QWidget> activationWindow;
    bool hasFailed = false;

    bool takeLock();
    void listen(SingleApplication& application);
};

SingleApplication::SingleApplication(int& argc, char** argv) : QApplication(argc, argv), m_impl(new Impl) {
    connect(this, &SingleApplication::messageReceived, this, [this] {
        QWidget* window = m_impl->activationWindow;
        if (!window)
            return;
        window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
        window->raise();
        window->activateWindow();
    });
}

SingleApplication::~SingleApplication() = default;

bool SingleApplication::isRunning() {
    if (m_impl->isPrimary)
        return false;
    if (!m_impl->takeLock())
        return true;
    m_impl->isPrimary = true;
    m_impl->listen(*this);
    return false;
}

bool SingleApplication::Impl::takeLock() {
    // The lock file is next to the socket, not in the home folder, because several computers can share a home
    // folder.
    if (lock < 0)
        lock = ::open(QFile::encodeName(serverPath() + ".lock"), O_RDONLY | O_CREAT | O_CLOEXEC, 0600);
    // If locking isn't possible, the program can always start.
    return ::flock(lock, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

void SingleApplication::Impl::listen(SingleApplication& application) {
    server.setSocketOptions(QLocalServer::UserAccessOption);
    QLocalServer::removeServer(serverPath());
    if (!server.listen(serverPath())) {
        showMessage(Common::Log::Warning,
                    "A second start of the program won't bring its window to the front: " +
                        server.errorString().toStdString());
        return;
    }
    connect(&server, &QLocalServer::newConnection, &application, [this, &application] {
        while (QLocalSocket* sender = server.nextPendingConnection()) {
            connect(sender, &QLocalSocket::disconnected, sender, &QObject::deleteLater);
            const auto read = [sender, &application] {
                QDataStream stream(sender);
                stream.startTransaction();
                QString message;
                stream >> message;
                if (!stream.commitTransaction())
                    return;
                // Closing the connection confirms to the sender that the message was received.
                sender->disconnectFromServer();
                emit application.messageReceived(message);
            };
            connect(sender, &QLocalSocket::readyRead, sender, read);
            if (sender->bytesAvailable() > 0)
                read();
        }
    });
}

bool SingleApplication::sendMessage(const QString& message, int timeout) {
    QLocalSocket socket;
    socket.connectToServer(serverPath());
    if (!socket.waitForConnected(timeout))
        return false;
    QDataStream stream(&socket);
    stream << message;
    socket.flush();
    return socket.state() == QLocalSocket::UnconnectedState || socket.waitForDisconnected(timeout);
}

void SingleApplication::setActivationWindow(QWidget* window) {
    m_impl->activationWindow = window;
}

QWidget* SingleApplication::activationWindow() const {
    return m_impl->activationWindow;
}

void SingleApplication::complain(const QString& text) {
    QMessageBox box(QMessageBox::Critical, applicationName(), text, QMessageBox::Ok, activeWindow());
    box.setTextFormat(Qt::PlainText);
    box.exec();
}

bool SingleApplication::hasFailed() const {
    return m_impl->hasFailed;
}

bool SingleApplication::notify(QObject* receiver, QEvent* event) {
    QString location;
    QString text;
    try {
        return QApplication::notify(receiver, event);
    } catch (const Common::GeneralException& exception) {
        text = exception.message();
        location = QString("  File: %1\n  Line: %2\n").arg(exception.file().c_str()).arg(exception.line());
    } catch (...) {
        text = QString::fromStdString(Common::currentExceptionText());
    }
    if (QThread::currentThread() != thread()) {
        showMessage(Common::Log::Error, text.toStdString());
        return false;
    }
    Common::report(Common::Log::Error, "Unhandled exception: " + text.toStdString());
    // If there are more exceptions while the message is shown, don't open another one.
    if (std::exchange(m_impl->hasFailed, true))
        return false;
    complain("An unhandled software exception has occurred!\n\n  Error: " + text + "\n" + location +
             "\nPlease report this error to Ventrock.\n\n" + applicationName() + " must be terminated!");
    exit(-1);
    return false;
}

} // namespace Ostrel
