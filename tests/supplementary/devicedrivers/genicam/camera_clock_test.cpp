#include "supplementary/devicedrivers/genicam/camera_clock.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

using Common::Timestamp;

/// Its clock is 50 millionths too slow, which makes a minute in two weeks.
TEST(ACamerasClock, StaysWithTheProgramsForWeeks) {
    constexpr std::int64_t second = Timestamp::ticksPerSecond, days = 14 * 24 * 3600;
    const Timestamp begin(Timestamp::unixEpoch);
    CameraClock clock(1e9, 1000, begin);
    std::int64_t furthest = 0;
    Timestamp last;
    for (std::int64_t i = 1; i < days; ++i) {
        const Timestamp taken = begin + i * second;
        const auto ticks = std::uint64_t(1000 + double(i) * 1e9 * (1 - 50e-6));
        // Mostly frames arrive late.
        const Timestamp time = clock.timeOf(ticks, taken + (10 + i % 40) * second / 1000);
        furthest = std::max(furthest, std::abs(time - taken));
        ASSERT_GE(time, last);
        last = time;
    }
    EXPECT_LT(furthest, second / 100);
}
