#include "common/bastra/string.h"

#include <gtest/gtest.h>

namespace Bastra {

TEST(String, KeepsNulBytesOnlyIfConstructedWithALength) {
    const String text("a\0b", 3);
    EXPECT_EQ(text.length(), 3u);
    EXPECT_EQ(String(text).length(), 1u);
    String assigned;
    assigned = text;
    EXPECT_EQ(assigned.length(), 1u);
}

TEST(String, ComparesUnsignedBytesAndSortsPrefixesFirst) {
    EXPECT_LT(String(""), String("a"));
    EXPECT_LT(String("ab"), String("abc"));
    EXPECT_LT(String("z"), String("\xc3\xa4"));
    EXPECT_FALSE(String("abc") == "ab");
    EXPECT_FALSE(String("ab") == "abc");
}

TEST(String, CanBeConstructedFromIterators) {
    const String text("frame");
    EXPECT_EQ(String(++text.begin(), --text.end()), "ram");
    EXPECT_TRUE(String(text.end(), text.end()).empty());
}

} // namespace Bastra
