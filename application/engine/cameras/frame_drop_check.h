#pragma once

#include "common/system/timestamp.h"

namespace Ostrel {

/// Finds frames that a camera has lost by the time between those that came.
class FrameDropCheck {
public:
    /// How many are missing before the frame of this time. Times that run backwards, and rates
    /// that leave no measurable time between frames, tell nothing.
    std::uint64_t missingBefore(Common::Timestamp time, double framesPerSecond);
    /// The frame counts as the previous one, whatever was lost before it; time 0 is none.
    void skipTo(Common::Timestamp time) { m_previous = time; }
    /// The total begins anew.
    void restart() { m_total = 0; }
    std::uint64_t total() const { return m_total; }

private:
    Common::Timestamp m_previous; // 0: none
    std::uint64_t m_total = 0;
};

} // namespace Ostrel
