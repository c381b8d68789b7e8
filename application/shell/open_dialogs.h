#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

#include <map>
#include <vector>

namespace Ostrel {

/// Makes sure that the user can see and click every dialog, including those that camera drivers and other
/// modules open themselves. While a dialog is open, the splash screen and the overview are hidden, because
/// they stay on top of other windows and could cover it, and a wait cursor is replaced by an arrow.
class OpenDialogs : public QObject {
    Q_OBJECT

public:
    OpenDialogs();
    ~OpenDialogs() override;

    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void open(QObject* dialog);
    void close(QObject* dialog);

    /// The windows that are hidden while dialogs are open.
    std::vector<QPointer<QWidget>> m_hidden;
    /// The open dialogs, and whether the cursor was changed for each of them.
    std::map<QObject*, bool> m_dialogs;
};

} // namespace Ostrel
