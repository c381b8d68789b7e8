/*
 * Reflects the application's status in one action. `onMessageLogged` changes the tool tip and
 * `onApplicationStatusChanged` the icon. Both depend on `m_status`, which keeps the highest
 * severity until the status is cleared. While it is an error, a timer swaps two icons.
 */
#include "application/shell/status_tool_bar.h"

#include "application/widgets/load_icon.h"
#include "common/common_qt/qt_helper.h"

#include <QMouseEvent>

namespace Ostrel {

using Status = Application::Status;

StatusToolBar::StatusToolBar()
    : m_icons{loadIcon("log.ico"), loadIcon("log_warning.ico"), loadIcon("log_error.ico")} {
    m_blinking.setInterval(500);
    connect(&m_blinking, &QTimer::timeout, this, &StatusToolBar::onTimeout);
}

// Connects the signals here and not in the constructor, because both handlers use `m_action`.
// `action` must not be null. Reading the current status afterwards also shows what was reported
// earlier.
void StatusToolBar::setStatusAction(QAction* action) {
    m_action = action;
    m_toolTip = action->toolTip();
    connect(theApplication.get(), &Application::sigAppStatusChanged, this,
            &StatusToolBar::onApplicationStatusChanged);
    connect(theApplication.get(), &Application::sigMessageLogged, this, &StatusToolBar::onMessageLogged);
    QString text;
    const Status status = theApplication->status(&text);
    // In the order of the signals: once `m_status` is set, messages that aren't more severe don't change the
    // tool tip.
    onMessageLogged(status, text);
    onApplicationStatusChanged(status, text);
}

void StatusToolBar::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::RightButton && actionAt(event->pos()) == m_action)
        theApplication->clearStatus();
    ToolBar::mousePressEvent(event);
}

void StatusToolBar::onApplicationStatusChanged(Status status, const QString& text) {
    // Only information without a text lowers the status. A warning that follows an error leaves
    // the error in place.
    const bool isCleared = status == Status::Information && text.isEmpty();
    m_status = isCleared ? status : std::max(m_status, status);
    m_action->setIcon(m_icons[int(m_status)]);
    // For an error, its icon has just been set, so the first timeout has to switch to the other
    // one.
    m_showsError = true;
    if (m_status == Status::Error)
        m_blinking.start();
    else
        m_blinking.stop();
}

void StatusToolBar::onMessageLogged(Status status, const QString& text) {
    // Keep showing the most severe message.
    if (m_status != Status::Information && status <= m_status)
        return;
    static constexpr const char* kinds[] = {"", "\nWarning: ", "\nError: "};
    // Start from the original tool tip, so that messages replace each other instead of adding up.
    QString toolTip = m_toolTip;
    if (status != Status::Information)
        toolTip += kinds[int(status)] + text;
    m_action->setToolTip(CommonQt::plainToolTip(toolTip));
}

void StatusToolBar::onTimeout() {
    m_showsError = !m_showsError;
    m_action->setIcon(m_icons[m_showsError ? int(Status::Error) : int(Status::Information)]);
}

} // namespace Ostrel
