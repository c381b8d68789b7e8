#pragma once

#include <QObject>
#include <QPointer>

#include <map>

namespace Ostrel {

class SplashScreen;

/// Watches for dialogs, whoever shows them, camera drivers and filters too: while one is open,
/// the splash screen doesn't hide it, and the cursor is ready to click.
class OpenDialogs : public QObject {
    Q_OBJECT

public:
    OpenDialogs();
    ~OpenDialogs() override;

    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void open(QObject* dialog);
    void close(QObject* dialog);

    /// Hidden for the dialogs.
    QPointer<SplashScreen> m_splash;
    /// With whether the cursor was changed for it.
    std::map<QObject*, bool> m_dialogs;
};

} // namespace Ostrel
