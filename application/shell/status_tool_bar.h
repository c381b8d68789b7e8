#pragma once

#include "application/engine/application.h"
#include "application/widgets/tool_bar.h"

#include <QTimer>

namespace Ostrel {

/// A tool bar whose log button shows the program's status: its icon shows a warning, or blinks for an error,
/// and its tool tip contains the message. Right-clicking the button clears the status.
class StatusToolBar : public ToolBar {
    Q_OBJECT

public:
    StatusToolBar();

    /// Sets the log button.
    void setStatusAction(QAction* action);

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    void onApplicationStatusChanged(Application::Status status, const QString& text);
    void onMessageLogged(Application::Status status, const QString& text);
    void onTimeout();

    const QIcon m_icons[3];
    QAction* m_action = nullptr;
    /// The tool tip without a message.
    QString m_toolTip;
    Application::Status m_status = Application::Status::Information;
    QTimer m_blinking;
    bool m_showsError = false;
};

} // namespace Ostrel
