#pragma once

#include "application/engine/recording/record.h"

#include <memory>

namespace Ostrel {

/// How many frames a `Record` has of each camera, for the windows. Its recorder tells so for each frame, more
/// often than any window could show it.
class RecordedFrameCounts {
public:
    explicit RecordedFrameCounts(const Record& record);
    /// Those that have changed.
    void show();

private:
    struct Changed;
    const std::shared_ptr<Changed> m_changed;
};

} // namespace Ostrel
