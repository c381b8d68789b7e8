/*
 * Covers the descriptions of settings: their display order, the choices of a selection and the
 * default value of each kind. Descriptions are kept in a map by name, and a separate DisplayOrder
 * sorts them by key. Values are variants, so the tests check the alternative held as well as its
 * content.
 */
#include "common/data/setting.h"

#include <gtest/gtest.h>

namespace Common::Setting {
namespace {

MetaDataHandle described(const Name& name, DisplayKey key) {
    return MetaDataHandle(new MetaData(IntegerType::MetaData(name, 1, key, {}, {}, {}, {})));
}

} // namespace

TEST(Setting, SortsDescriptionsByTheirDisplayKeys) {
    MetaDataMap descriptions;
    const DisplayOrder none(descriptions);
    EXPECT_TRUE(none.list().empty());
    // D has no key and comes first. A and E share key 1 and appear in that order.
    const std::pair<const char*, DisplayKey> declared[] = {
        {"C", 0u}, {"A", 1u}, {"B", 2u}, {"E", 1u}, {"D", {}}};
    for (const auto& [name, key] : declared)
        descriptions[name] = described(name, key);
    const DisplayOrder shown(descriptions);
    std::string order;
    for (const auto& [name, description] : shown.list()) {
        EXPECT_EQ(description, descriptions[name]);
        order += name.c_str();
    }
    EXPECT_EQ(order, "DCAEB");
}

TEST(Setting, SelectionsContainEachChoiceOnlyOnce) {
    using SelectionType::PossibleValue;
    SelectionType::MetaData selection("Quality", PossibleValue("Low", 3u), {}, {}, {});
    EXPECT_EQ(selection.possibleValues.size(), 1);
    // The name alone identifies a choice. Had the second "Low" replaced the first, its key 0 would
    // put it before "High" below.
    EXPECT_FALSE(selection.possibleValues.insert(PossibleValue("Low", 0u)).second);
    selection.possibleValues.insert(PossibleValue("High", 1u));
    const PossibleValue::DisplayOrder order(selection.possibleValues);
    EXPECT_EQ(order.list(), std::list<Bastra::String>({"High", "Low"}));
    EXPECT_EQ(boost::get<Bastra::String>(defaultValue(selection)), "Low");
}

TEST(Setting, DefaultValuesHaveTheTypeOfTheirSetting) {
    const Caption caption("Help", Caption::showAsLabel);
    const MetaData command = CommandType::MetaData("Reset", 0, 4u, caption, {});
    // which() is the index of the alternative in the variant: 0 for a command, 5 for a color.
    EXPECT_EQ(defaultValue(command).which(), 0);
    EXPECT_EQ(description(command)->text, "Help");
    EXPECT_TRUE(displayKey(command) == 4u);
    EXPECT_EQ(defaultValue(ColorType::MetaData("Ink", Color(1, 2, 3), {}, {}, {})).which(), 5);
    EXPECT_TRUE(Value() == Value(0));
    // Variants with different alternatives are unequal, even if both hold zero.
    EXPECT_FALSE(Value() == Value(std::int64_t(0)));
}

} // namespace Common::Setting
