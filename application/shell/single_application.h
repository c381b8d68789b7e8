#pragma once

#include <QApplication>

#include <memory>

namespace Ostrel {

/// The program's Qt application. One process for each configuration folder is the running one;
/// others can send it a message, upon which its activation window comes to the front.
/// An exception that an event handler lets through ends the program with a message.
class SingleApplication : public QApplication {
    Q_OBJECT

public:
    SingleApplication(int& argc, char** argv);
    ~SingleApplication() override;

    /// Whether another process is the running one. When none is, this one becomes it.
    bool isRunning();
    /// To the running one; false when it doesn't take it in time.
    bool sendMessage(const QString& message, int timeout = 5000);

    void setActivationWindow(QWidget* window);
    QWidget* activationWindow() const;

    /// In a box of its own, for what ends the program.
    static void complain(const QString& text);

    /// An exception was let through, maybe before `exec`, which then must not begin.
    bool hasFailed() const;
    bool notify(QObject* receiver, QEvent* event) override;

signals:
    void messageReceived(const QString& message);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Ostrel
