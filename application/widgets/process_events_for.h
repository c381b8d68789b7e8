#pragma once

#include <QEventLoop>
#include <QTimer>

namespace Ostrel {

/// Processes events for a while, so that windows are drawn and timers fire, but ignores user input.
inline void processEventsFor(int milliseconds) {
    QEventLoop loop;
    QTimer::singleShot(milliseconds, Qt::PreciseTimer, &loop, &QEventLoop::quit);
    loop.exec(QEventLoop::ExcludeUserInputEvents);
}

} // namespace Ostrel
