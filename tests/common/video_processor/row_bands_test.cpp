/*
 * Counts the calls for each row, from no rows at all to 1081, in atomics so that calls from
 * several threads add up, and with `at` so that a row out of range throws.
 */
#include "common/video_processor/row_bands.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

TEST(ForEachRow, ProcessesEveryRowOnce) {
    const struct {
        std::size_t rows, rowBytes;
    } cases[] = {{0, 100}, {1, 10'000'000}, {7, 10'000'000}, {1080, 10}, {1081, 5760}};
    for (const auto& [rows, rowBytes] : cases) {
        std::vector<std::atomic<int>> done(rows);
        Common::VideoProcessor::forEachRow(rows, rowBytes, [&](std::size_t y) { ++done.at(y); });
        for (std::size_t y = 0; y < rows; ++y)
            ASSERT_EQ(done[y], 1) << "row " << y << " of " << rows;
    }
}
