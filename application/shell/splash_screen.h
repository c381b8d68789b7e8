#pragma once

#include <QElapsedTimer>
#include <QSplashScreen>

namespace Ostrel {

/// Shows the product's picture and the current step of the start-up. It stays visible for at least 3 seconds.
class SplashScreen : public QSplashScreen {
    Q_OBJECT

public:
    SplashScreen();

    /// Shows `message`. The next message waits until this one has been visible for `minimumSeconds`.
    void showStep(const QString& message, int minimumSeconds);
    /// Closes the splash screen after it has been visible long enough.
    void finishSplash();

protected:
    void drawContents(QPainter* painter) override;

private:
    /// Processes events until `timer` has reached `seconds`, but ignores user input.
    static void waitUntil(const QElapsedTimer& timer, int seconds);

    const QStringList m_lines;
    QString m_message;
    QElapsedTimer m_shown;
    QElapsedTimer m_messageShown;
    int m_messageSeconds = 0;
};

} // namespace Ostrel
