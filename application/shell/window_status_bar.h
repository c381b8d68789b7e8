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
    struct Problem {
        Application::Status status = Application::Status::Information;
        QString text;
        /// What it is about, or 0.
        quint64 topic = 0;
    };

    StatusBarLabel* m_label;
    Problem m_problem;
    /// Until then, no lesser problem takes its place.
    QDeadlineTimer m_problemStays;
    /// The lesser one that came last meanwhile.
    Problem m_heldBack;
    /// Since the log was read or a recording began, whatever is shown by now.
    bool m_hasFailed = false;
    QLabel* m_formats;
    QLabel* m_clock;
    Connections m_connections;

    void onMessageLogged(Application::Status status, const QString& text, quint64 topic);
    void clearProblem();
    /// If the problem shown is about `topic`, replaces it by the one that was held back.
    void onMessagesDismissed(quint64 topic);
    /// Without a text: none.
    void show(const Problem& problem);
    void showFormats();
    void showTime();
};

} // namespace Ostrel
