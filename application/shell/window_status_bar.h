#pragma once

#include "application/engine/application.h"
#include "application/engine/hosting/camera_services.h"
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
    /// The lesser one that came last meanwhile.
    QString m_heldBack;
    Application::Status m_heldBackStatus = Application::Status::Information;
    /// The camera that the problem keeps from starting, or 0.
    CameraKey m_refusedCamera = 0;
    /// Since the log was read or a recording began, whatever is shown by now.
    bool m_hasFailed = false;
    QLabel* m_formats;
    QLabel* m_clock;
    Connections m_connections;

    void onMessageLogged(Application::Status status, const QString& text);
    /// Once the refused camera has started, what came after that is news.
    void showHeldBack();
    void showFormats();
    void showTime();
};

} // namespace Ostrel
