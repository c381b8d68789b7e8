#pragma once

#include <QEventLoop>
#include <QTimer>

namespace Ostrel {

/// Lets windows be drawn and timers fire for a while, but nothing that the user does.
inline void processEventsFor(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, Qt::PreciseTimer, &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
}

} // namespace Ostrel
