#pragma once

#include <QObject>

namespace Ostrel {

/// Keeps the desktop from suspending the computer while something is recorded or exported, as nobody may
/// touch the mouse for hours. Made once the managers are there.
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
