#pragma once

#include "application/widgets/load_icon.h"
#include <QToolBar>

namespace Ostrel {

/// A fixed row of icons, such as the ones above the pages of a pane.
class ToolBar : public QToolBar {
    Q_OBJECT

public:
    explicit ToolBar(int iconSize = 32);

    /// `icon` is the file name of one of the program's icons. `slot` is called when the action is triggered.
    template <typename Slot>
    QAction* add(const QString& text, const QString& icon, const QString& toolTip, const QObject* context,
                 Slot slot) {
        QAction* action = addAction(loadIcon(icon), text);
        action->setToolTip(toolTip);
        // Small enough for nine buttons to fit into the left pane.
        QWidget* button = widgetForAction(action);
        button->setFixedSize(iconSize() + QSize(5, 5));
        // Clicking the button doesn't move the focus.
        button->setFocusPolicy(Qt::TabFocus);
        button->installEventFilter(this);
        connect(action, &QAction::triggered, context, slot);
        return action;
    }
    void addGap(int width);
    /// Moves everything that is added afterwards to the far end.
    void addStretch();

    bool eventFilter(QObject* button, QEvent* event) override;
};

} // namespace Ostrel
