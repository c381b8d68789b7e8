#pragma once

#include "application/engine/application.h"
#include "application/widgets/connections.h"

#include <QDeadlineTimer>
#include <QStatusBar>

class QLabel;

namespace Ostrel {

class StatusBarLabel;

/// The last line of a video window. On the left, it shows temporary messages and the latest problem, until
/// the problem is resolved or the user opens the log or starts a recording. On the right, it shows the
/// recording formats and the time.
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
        /// What the problem is about (`MessageTopic`), or 0.
        quint64 topic = 0;
    };

    StatusBarLabel* m_label;
    Problem m_problem;
    /// Until this expires, the problem isn't replaced by a less severe one.
    QDeadlineTimer m_problemStays;
    /// The latest less severe problem that occurred in the meantime.
    Problem m_heldBack;
    /// True if there has been an error since the user last opened the log or started a recording, even if it
    /// is no longer shown.
    bool m_hasFailed = false;
    QLabel* m_formats;
    QLabel* m_clock;
    Connections m_connections;

    void onMessageLogged(Application::Status status, const QString& text, quint64 topic);
    void clearProblem();
    /// If the displayed problem is about `topic`, replaces it with the one that was held back.
    void onMessagesDismissed(quint64 topic);
    /// If `problem` has no text, removes the problem that is shown.
    void show(const Problem& problem);
    void showFormats();
    void showTime();
};

} // namespace Ostrel
