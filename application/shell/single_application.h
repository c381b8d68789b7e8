#pragma once

#include <QApplication>

#include <memory>

namespace Ostrel {

/// The program's Qt application. For each configuration folder, one process is the primary one. Other
/// processes can send it a message, which brings its activation window to the front.
///
/// If an event handler on the main thread throws an exception, the program shows a message and exits.
class SingleApplication : public QApplication {
    Q_OBJECT

public:
    SingleApplication(int& argc, char** argv);
    ~SingleApplication() override;

    /// Returns true if another process is the primary one. Otherwise this process becomes it.
    bool isRunning();
    /// Sends a message to the primary process. Returns false if it isn't received within `timeout`
    /// milliseconds.
    bool sendMessage(const QString& message, int timeout = 5000);

    void setActivationWindow(QWidget* window);
    QWidget* activationWindow() const;

    /// Shows an error that ends the program. Uses its own message box instead of `Questions`.
    static void complain(const QString& text);

    /// Returns true if an event handler has thrown an exception. This can happen before `exec` is called,
    /// which must not be called then.
    bool hasFailed() const;
    bool notify(QObject* receiver, QEvent* event) override;

signals:
    void messageReceived(const QString& message);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
