#pragma once

#include "application/shell/connections.h"

#include <QStatusBar>

class QLabel;

namespace Ostrel {

/// A video window's last line: messages, and at the right the formats that are recorded and
/// the time.
class WindowStatusBar : public QStatusBar {
    Q_OBJECT

public:
    WindowStatusBar();

    void connectSignals();
    void disconnectSignals() { m_connections.clear(); }

private:
    QLabel* m_formats;
    QLabel* m_clock;
    Connections m_connections;

    void showFormats();
    void showTime();
};

} // namespace Ostrel
