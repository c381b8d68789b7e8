#include "application/engine/recording/memory_use.h"

#include <gmock/gmock.h>

TEST(MemoryUse, IsAPercentageOfThisMachine) {
    EXPECT_GT(Ostrel::usedMemoryPercent(), 0);
    EXPECT_LT(Ostrel::usedMemoryPercent(), 100);
}
