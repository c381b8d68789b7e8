#include "application/engine/recording/memory_use.h"
#include "tests/wait_for.h"

#include <gmock/gmock.h>

#include <vector>

TEST(MemoryUse, IsTheCurrentPercentageOfUsedMemory) {
    const double used = Ostrel::usedMemoryPercent();
    EXPECT_GT(used, 0);
    EXPECT_LT(used, 100);
    const std::vector<char> more(100 << 20, 1); // otherwise, nothing might change on an idle computer
    EXPECT_TRUE(waitFor([&] { return Ostrel::usedMemoryPercent() != used; }));
}
