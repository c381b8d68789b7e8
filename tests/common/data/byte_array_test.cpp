/*
 * Checks how ByteArray removes, replaces and appends ranges by comparing whole arrays with
 * expected ones. Most inputs count up from 0, so a byte that survives shows the offset it came
 * from. Expected contents are spelled out or, where only a prefix remains, counted as well.
 */
#include "common/data/byte_array.h"

#include <gtest/gtest.h>

#include <numeric>

namespace Common {
namespace {

ByteArray counting(std::size_t size) {
    ByteArray bytes(size);
    std::iota(bytes.data(), bytes.data() + size, 0);
    return bytes;
}

ByteArray listed(std::initializer_list<std::uint8_t> bytes) {
    return {bytes.begin(), bytes.size()};
}

} // namespace

TEST(ByteArray, RemovesAtMostTheExistingBytes) {
    // Offset 8 of 10 leaves two bytes to remove, whatever the count. SIZE_MAX is included because
    // 8 + SIZE_MAX would wrap to 7.
    const struct {
        std::size_t offset, count;
        ByteArray left;
    } cases[] = {
        {2, 3, listed({0, 1, 5, 6, 7, 8, 9})},
        {8, 5, counting(8)},
        {8, SIZE_MAX, counting(8)},
        {10, 1, counting(10)},
        {3, 0, counting(10)},
    };
    for (const auto& [offset, count, left] : cases) {
        ByteArray bytes = counting(10);
        bytes.remove(offset, count);
        EXPECT_EQ(bytes, left) << offset << ", " << count;
    }
}

TEST(ByteArray, ReplacesARangeWithMoreOrFewerBytes) {
    const ByteArray other = listed({20, 21, 22});
    ByteArray bytes = counting(5);
    bytes.replace(1, 2, other, 3);
    EXPECT_EQ(bytes, listed({0, 20, 21, 22, 3, 4}));
    bytes.replace(1, 3, other.data(), 1);
    EXPECT_EQ(bytes, listed({0, 20, 3, 4}));
    // Only two bytes follow offset 3, so the count of 9 is cut to them.
    bytes.replace(3, 9, other, 2);
    EXPECT_EQ(bytes, listed({0, 20, 3, 20, 21}));
    // An empty source or a null pointer, though given with a length of 3, must leave the size at
    // 5.
    bytes.replace(0, 3, ByteArray(), 3);
    bytes.replace(0, 3, nullptr, 3);
    EXPECT_EQ(bytes.size(), 5);
}

TEST(ByteArray, FillsNewBytesWithZerosWhenResized) {
    ByteArray bytes(2, 0xFF);
    bytes.resize(4);
    bytes.append(5);
    bytes.append(listed({6, 7}));
    EXPECT_EQ(bytes, listed({0xFF, 0xFF, 0, 0, 5, 6, 7}));
}

} // namespace Common
