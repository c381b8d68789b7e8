#include "common/bastra/list.h"
#include "common/bastra/map.h"
#include "common/bastra/set.h"
#include "common/bastra/string.h"

#include <gtest/gtest.h>

namespace Bastra {

TEST(Containers, CopiesAreDeep) {
    List<int> list;
    list.push_back(1);
    List<int> copy(list);
    copy.push_back(2);
    copy = copy;
    EXPECT_FALSE(list == copy);
    EXPECT_EQ(copy.erase(++copy.begin()), copy.end());
    EXPECT_EQ(list, copy);

    Map<String, int> map;
    map["a"] = 1;
    Map<String, int> other(map);
    other["a"] = 2;
    EXPECT_EQ(map["a"], 1);
}

TEST(Containers, MapsKeepExistingValuesOnInsertAndSortKeysByByte) {
    Map<String, int> map;
    EXPECT_TRUE(map.insert({"b", 1}).second);
    EXPECT_FALSE(map.insert({"b", 2}).second);
    EXPECT_EQ(map["absent"], 0);
    EXPECT_EQ(map.find("other"), map.end());
    map["Z"] = 3;
    std::string names;
    for (const auto& [name, value] : map)
        names += name.c_str() + std::to_string(value) + " ";
    EXPECT_EQ(names, "Z3 absent0 b1 ");
}

TEST(Containers, SetsReportWhetherInsertAndEraseChangedThem) {
    Set<String> set;
    EXPECT_TRUE(set.insert("a").second);
    EXPECT_FALSE(set.insert("a").second);
    EXPECT_EQ(set.erase("a"), 1u);
    EXPECT_EQ(set.erase("a"), 0u);
    EXPECT_EQ(set.size(), 0u);
}

} // namespace Bastra
