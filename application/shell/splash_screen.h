#pragma once

#include <QElapsedTimer>
#include <QSplashScreen>

namespace Ostrel {

/// The product's picture with the current step of the start-up. It stays for 3 seconds at
/// least.
class SplashScreen : public QSplashScreen {
    Q_OBJECT

public:
    SplashScreen();

    /// The next message waits until this one was there for so many seconds.
    void showStep(const QString& message, int minimumSeconds);
    /// Closes it once it was there for long enough.
    void finishSplash();

protected:
    void drawContents(QPainter* painter) override;

private:
    /// Without taking any input from the user.
    static void waitUntil(const QElapsedTimer& timer, int seconds);

    const QStringList m_lines;
    QString m_message;
    QElapsedTimer m_shown;
    QElapsedTimer m_messageShown;
    int m_messageSeconds = 0;
};

} // namespace Ostrel
