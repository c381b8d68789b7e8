#pragma once

#include <QToolBar>

namespace Ostrel {

/// A fixed row of icons, as the panes have them above their pages.
class ToolBar : public QToolBar {
    Q_OBJECT

public:
    explicit ToolBar(int iconSize = 32);

    /// The icon is one of the program's resources; the slot is called when it is triggered.
    template <typename Slot>
    QAction* add(const QString& text, const QString& icon, const QString& toolTip, const QObject* context,
                 Slot slot) {
        QAction* action = addAction(QIcon(":/images/icons/" + icon), text);
        action->setToolTip(toolTip);
        // Nine fit into the left pane.
        widgetForAction(action)->setFixedSize(iconSize() + QSize(5, 5));
        connect(action, &QAction::triggered, context, slot);
        return action;
    }
    void addGap(int width);
    /// What comes after it stands at the far end.
    void addStretch();
};

} // namespace Ostrel
