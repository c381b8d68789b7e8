#include "application/engine/cameras/frame_drop_check.h"

#include <utility>

namespace Ostrel {

std::uint64_t FrameDropCheck::missingBefore(Common::Timestamp time, double framesPerSecond) {
    const Common::Timestamp previous = std::exchange(m_previous, time);
    // In microseconds
    const auto period = framesPerSecond > 0 ? static_cast<std::uint64_t>(1'000'000 / framesPerSecond) : 0;
    if (period == 0 || previous == Common::Timestamp() || time < previous)
        return 0;
    const std::uint64_t elapsed = static_cast<std::uint64_t>(time - previous) / 10;
    const std::uint64_t frames = (elapsed + period / 2) / period;
    const std::uint64_t missing = frames > 1 ? frames - 1 : 0;
    m_total += missing;
    return missing;
}

} // namespace Ostrel
