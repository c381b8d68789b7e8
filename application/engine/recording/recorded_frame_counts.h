#pragma once

#include "application/engine/recording/record.h"

#include <memory>

namespace Ostrel {

/// Counts the recorded frames of each camera for the windows. The windows are only updated when `show` is
/// called, because frames arrive more often than a window could show.
class RecordedFrameCounts {
public:
    explicit RecordedFrameCounts(const Record& record);
    /// Shows the numbers that have changed since the last call.
    void show();

private:
    struct Changed;
    const std::shared_ptr<Changed> m_changed;
};

} // namespace Ostrel
