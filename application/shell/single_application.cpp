#include "application/shell/single_application.h"

#include "application/engine/announce.h"
#include "application/engine/application.h"

#include <QCryptographicHash>
#include <QDataStream>
#include <QDeadlineTimer>
#include <QFile>
#include <QLocalServer>
#include <QLocalSocket>
#include <QLockFile>
#include <QMessageBox>
#include <QPointer>
#include <QThread>

namespace Ostrel {

namespace {

/// Names the program that uses this configuration folder.
QString serverName() {
    const QByteArray folder = Application::directory(Application::Config).toUtf8();
    return "ostrel-" + QCryptographicHash::hash(folder, QCryptographicHash::Sha256).toHex().left(16);
}

QString lockPath() {
    return Application::directory(Application::Config) + "/ostrel.lock";
}

} // namespace

struct SingleApplication::Impl {
    /// Between two that start at once. What it says of a running program may be wrong: it outlives a crash
    /// where the drive is full or read-only, and a computer whose home this was.
    std::unique_ptr<QLockFile> lock;
    bool isTheOne = false;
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
    if (m_impl->isTheOne)
        return false;
    if (!m_impl->takeLock()) {
        // Another program that runs takes connections, even while it is busy. One that has just taken
        // the lock does so in a moment.
        const QDeadlineTimer deadline(1000);
        do {
            QLocalSocket socket;
            socket.connectToServer(serverName());
            if (socket.waitForConnected(100))
                return true;
            QThread::msleep(50);
        } while (!deadline.hasExpired());
        QFile::remove(lockPath());
        m_impl->takeLock();
    }
    m_impl->isTheOne = true;
    m_impl->listen(*this);
    return false;
}

bool SingleApplication::Impl::takeLock() {
    if (!lock) {
        lock = std::make_unique<QLockFile>(lockPath());
        // Whose process is gone is stale, however old it is.
        lock->setStaleLockTime(0);
    }
    return lock->tryLock(0);
}

void SingleApplication::Impl::listen(SingleApplication& application) {
    server.setSocketOptions(QLocalServer::UserAccessOption);
    QLocalServer::removeServer(serverName());
    if (!server.listen(serverName())) {
        announce(Common::Log::Warning, "A second start of the program won't bring its window to the front: " +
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
                // That it is closed tells the sender that the message was taken.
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
    socket.connectToServer(serverName());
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
    QString place;
    QString text;
    try {
        return QApplication::notify(receiver, event);
    } catch (const Common::GeneralException& exception) {
        text = exception.message();
        place = QString("  File: %1\n  Line: %2\n").arg(exception.file().c_str()).arg(exception.line());
    } catch (...) {
        text = QString::fromStdString(Common::currentExceptionText());
    }
    if (QThread::currentThread() != thread()) {
        announce(Common::Log::Error, text.toStdString());
        return false;
    }
    Common::report(Common::Log::Error, "Unhandled exception: " + text.toStdString());
    // What fails again while the message is there needs no other one.
    if (std::exchange(m_impl->hasFailed, true))
        return false;
    complain("An unhandled software exception has occurred!\n\n  Error: " + text + "\n" + place +
             "\nPlease report this error to Ventrock.\n\n" + applicationName() + " must be terminated!");
    exit(-1);
    return false;
}

} // namespace Ostrel
