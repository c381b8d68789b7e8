#pragma once

#include "common/system/timestamp.h"

namespace Ostrel {

/// Estimates how many frames a camera has lost, based on the time between the frames that arrived.
class FrameDropCheck {
public:
    /// Returns the number of frames that are missing before the frame with this time. Returns 0 if the time
    /// is earlier than that of the previous frame, or if the frame rate is 0 or too high to measure.
    std::uint64_t missingBefore(Common::Timestamp time, double framesPerSecond);
    /// Makes this the time of the previous frame, and ignores any losses before it. 0: there is no previous
    /// frame.
    void skipTo(Common::Timestamp time) { m_previous = time; }
    /// Resets the total.
    void restart() { m_total = 0; }
    std::uint64_t total() const { return m_total; }

private:
    Common::Timestamp m_previous; // 0: none
    std::uint64_t m_total = 0;
};

} // namespace Ostrel
