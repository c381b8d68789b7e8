#pragma once

#include <QtCore/qtestsupport_core.h>

/// Serves this thread's events until the condition holds; false when it doesn't within twenty
/// seconds.
template <typename Condition>
bool waitFor(Condition condition) {
    return QTest::qWaitFor(condition, 20'000);
}
