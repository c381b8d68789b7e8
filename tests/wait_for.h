#pragma once

#include <QtCore/qtestsupport_core.h>

/// Processes this thread's events until `condition` returns true. Returns false if that takes more than
/// twenty seconds. Use this for everything that takes time, instead of a fixed delay.
template <typename Condition>
bool waitFor(Condition condition) {
    return QTest::qWaitFor(condition, 20'000);
}
