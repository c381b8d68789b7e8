#pragma once

#include "application/widgets/load_icon.h"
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
        QAction* action = addAction(loadIcon(icon), text);
        action->setToolTip(toolTip);
        // Nine fit into the left pane.
        QWidget* button = widgetForAction(action);
        button->setFixedSize(iconSize() + QSize(5, 5));
        // A click leaves the focus where it was.
        button->setFocusPolicy(Qt::TabFocus);
        button->installEventFilter(this);
        connect(action, &QAction::triggered, context, slot);
        return action;
    }
    void addGap(int width);
    /// What comes after it stands at the far end.
    void addStretch();

    bool eventFilter(QObject* button, QEvent* event) override;
};

} // namespace Ostrel
