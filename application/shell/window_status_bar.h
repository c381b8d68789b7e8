#pragma once

#include "application/engine/application.h"
#include "application/widgets/connections.h"

#include <QDeadlineTimer>
#include <QStatusBar>

class QLabel;

namespace Ostrel {

class StatusBarLabel;

/// A video window's last line: what went wrong, until the log is read; messages; and at the right
/// the formats that are recorded and the time.
class WindowStatusBar : public QStatusBar {
    Q_OBJECT

public:
    WindowStatusBar();

    void connectSignals();
    void disconnectSignals() { m_connections.clear(); }

private:
    StatusBarLabel* m_problem;
    Application::Status m_problemStatus = Application::Status::Information;
    /// Over when another recording opens.
    bool m_isFailedOpening = false;
    /// Until then, no lesser problem takes its place.
    QDeadlineTimer m_problemStays;
    /// Since the log was read or a recording began, whatever is shown by now.
    bool m_hasFailed = false;
    QLabel* m_formats;
    QLabel* m_clock;
    Connections m_connections;

    void onMessageLogged(Application::Status status, const QString& text);
    void showFormats();
    void showTime();
};

} // namespace Ostrel
