#pragma once

#include <QObject>

namespace Ostrel {

/// Keeps the desktop from suspending the computer during a recording or export, because the user may not
/// touch the mouse for hours. Must be created after the managers.
class KeepAwake : public QObject {
public:
    KeepAwake();
    ~KeepAwake() override;

protected:
    void timerEvent(QTimerEvent* event) override;

private:
    bool m_isSuspendInhibited = false;
};

} // namespace Ostrel
