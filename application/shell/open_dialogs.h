#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

#include <map>
#include <vector>

namespace Ostrel {

/// Watches for dialogs, whoever shows them, camera drivers and filters too: while one is open,
/// neither the splash screen nor the overview hides it, and the cursor is ready to click.
class OpenDialogs : public QObject {
    Q_OBJECT

public:
    OpenDialogs();
    ~OpenDialogs() override;

    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void open(QObject* dialog);
    void close(QObject* dialog);

    /// Windows, for the dialogs.
    std::vector<QPointer<QWidget>> m_hidden;
    /// With whether the cursor was changed for it.
    std::map<QObject*, bool> m_dialogs;
};

} // namespace Ostrel
