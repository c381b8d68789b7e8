#include "application/engine/recording/memory_use.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

TEST(MemoryUse, IsAPercentageOfThisMachine) {
    const double used = Ostrel::usedMemoryPercent();
    EXPECT_GT(used, 0);
    EXPECT_LT(used, 100);
    EXPECT_TRUE(waitFor([&] { return Ostrel::usedMemoryPercent() != used; }));
}
