/*
 * Checks both directions of the settings interface for conversion filters. `SettingsInfoAccess`
 * collects the declarations that a filter makes and turns them into typed descriptions, and
 * `SettingValuesAccess` gives the filter the current values. Both report a wrong name or type by
 * returning false and leave the existing data as it was. The fixture provides an empty set of
 * declarations for each test, and its helpers read back what was stored.
 */
#include "application/engine/hosting/conversion_settings_access.h"

#include <boost/optional/optional_io.hpp>

#include <gmock/gmock.h>

using namespace Common::Setting;
using Bastra::DataConversionWrapper;
using testing::ElementsAre;

namespace {

class ConversionSettings : public testing::Test {
protected:
    // Returns the stored description of a setting. The name must exist, since the result of `find`
    // is used unchecked, and `boost::get` throws if the setting is of another kind.
    template <typename Kind>
    const Kind& description(const char* name) {
        return boost::get<Kind>(*info.descriptions().find(name)->second);
    }
    // Returns the possible values in the order in which a user would see them, not in that of the
    // container.
    std::vector<std::string> choices(const char* name) {
        const SelectionType::PossibleValue::DisplayOrder order(
            description<SelectionType::MetaData>(name).possibleValues);
        std::vector<std::string> texts;
        for (const Bastra::String& choice : order.list())
            texts.push_back(choice.c_str());
        return texts;
    }

    DataConversionWrapper::SettingsInfoAccess info;
    // Numbers and flags are passed to the interface by pointer, so the values need an address.
    const int one = 1, two = 2;
    // Too large for 32 bits, so a value that is cut to an `int` on its way would be noticed.
    const std::int64_t large = std::int64_t(1) << 40;
    const double half = 0.5, third = 0.3;
    const bool off = false;
};

TEST_F(ConversionSettings, AreShownInTheOrderOfDeclaration) {
    EXPECT_TRUE(info.addInteger("D", &one));
    EXPECT_TRUE(info.addString("B", "text"));
    EXPECT_TRUE(info.addBoolean("A", &off));
    EXPECT_TRUE(info.addFont("C", "Sans"));

    const DisplayOrder order(info.descriptions());
    std::string names;
    for (const DisplayOrder::Element& element : order.list())
        names += element.first.c_str();
    // The names are neither sorted nor reversed, so an order that comes from the map's keys would
    // fail.
    EXPECT_EQ(names, "DBAC");
}

TEST_F(ConversionSettings, RejectDuplicateNames) {
    ASSERT_TRUE(info.addInteger("Size", &one));
    // The second declaration is refused whatever its type is, and the first one keeps its default
    // of 1 instead of 2.
    EXPECT_FALSE(info.addInteger("Size", &two));
    EXPECT_FALSE(info.addFile("Size", "a", "b", "c"));
    bool called = false;
    EXPECT_FALSE(info.addCommand("Size", [&](const Value&) { called = true; }));
    EXPECT_EQ(description<IntegerType::MetaData>("Size").defaultValue, 1);
    // The name still belongs to the integer, which can be changed further.
    EXPECT_TRUE(info.setIntegerMaximum("Size", &two));
    EXPECT_EQ(description<IntegerType::MetaData>("Size").maximum, 2);
}

TEST_F(ConversionSettings, RejectChangesMeantForAnotherType) {
    ASSERT_TRUE(info.addInteger("Integer", &one));
    ASSERT_TRUE(info.addLargeInteger("Large", &large));
    ASSERT_TRUE(info.addFloatingPoint("Floating", &half));
    ASSERT_TRUE(info.addString("Text", "text"));
    ASSERT_TRUE(info.addSelection("Selection", "a"));

    // A change together with the only setting that may accept it.
    struct Case {
        const char* kind;
        std::function<bool(const char*)> change;
    };
    const Case cases[] = {
        {"Integer", [&](const char* name) { return info.setIntegerMinimum(name, &two); }},
        {"Integer", [&](const char* name) { return info.setIntegerMaximum(name, &two); }},
        {"Integer", [&](const char* name) { return info.setIntegerStep(name, &two); }},
        {"Large", [&](const char* name) { return info.setLargeIntegerMinimum(name, &large); }},
        {"Large", [&](const char* name) { return info.setLargeIntegerMaximum(name, &large); }},
        {"Floating", [&](const char* name) { return info.setFloatingPointMinimum(name, &third); }},
        {"Floating", [&](const char* name) { return info.setFloatingPointMaximum(name, &half); }},
        {"Floating", [&](const char* name) { return info.setFloatingPointMidpoint(name, &third, &half); }},
        {"Floating", [&](const char* name) { return info.setFloatingPointLinear(name, &off); }},
        {"Text", [&](const char* name) { return info.setStringLimit(name, 12); }},
        {"Selection", [&](const char* name) { return info.addSelectionValue(name, "b"); }},
        {"Selection", [&](const char* name) { return info.addDependency(name, "b", "Text"); }},
    };
    // Tries each of the 12 changes on all five settings and on a name that doesn't exist. A change
    // may succeed only for its own kind, so `setIntegerStep` works for "Integer" but not for
    // "Large".
    for (const Case& test : cases)
        for (const char* name : {"Integer", "Large", "Floating", "Text", "Selection", "missing"})
            EXPECT_EQ(test.change(name), std::string(name) == test.kind)
                << name << ", case " << &test - cases;

    // The accepted changes have arrived in the right fields. The midpoint keeps its two numbers
    // apart, 0.3 as the fraction and 0.5 as the value.
    const auto& floating = description<FloatingPointType::MetaData>("Floating");
    EXPECT_EQ(floating.minimum, third);
    EXPECT_EQ(floating.maximum, half);
    EXPECT_FALSE(floating.linear);
    EXPECT_EQ(floating.midpoint->fraction, third);
    EXPECT_EQ(floating.midpoint->value, half);
    EXPECT_EQ(description<IntegerType::MetaData>("Integer").step, 2);
    EXPECT_EQ(description<LargeIntegerType::MetaData>("Large").minimum, large);
    EXPECT_EQ(description<StringType::MetaData>("Text").limit, 12);
}

TEST_F(ConversionSettings, CanHaveADescriptionAndAGroup) {
    // The bytes are in the order red, green, blue.
    const std::uint8_t red[] = {255, 1, 2};
    ASSERT_TRUE(info.addColor("Color", red));
    EXPECT_EQ(description<ColorType::MetaData>("Color").defaultValue, Common::Color(255, 1, 2));
    EXPECT_TRUE(info.setDescription("Color", "Of the text", Caption::showAsLabel));
    EXPECT_TRUE(info.setGroup("Color", "Text", 3));
    // Description and group can only be added to a setting that has been declared.
    EXPECT_FALSE(info.setDescription("missing", "", 0));
    EXPECT_FALSE(info.setGroup("missing", "", 0));

    const auto& color = description<ColorType::MetaData>("Color");
    EXPECT_STREQ(color.description->text.c_str(), "Of the text");
    EXPECT_EQ(color.description->option, Caption::showAsLabel);
    EXPECT_STREQ(color.group->text.c_str(), "Text");
    // The option of a group is stored as the plain number that was passed.
    EXPECT_EQ(color.group->option, 3);
}

TEST_F(ConversionSettings, ListChoicesInTheOrderTheyWereLastAdded) {
    ASSERT_TRUE(info.addSelection("Quality", "Low"));
    EXPECT_THAT(choices("Quality"), ElementsAre("Low"));
    // Adding a choice again moves it to the end instead of listing it twice. "Low, High" becomes
    // "High, Low", then "High, Low, Medium", and the second "High" leads to "Low, Medium, High".
    for (const char* choice : {"High", "Low", "Medium", "High"})
        EXPECT_TRUE(info.addSelectionValue("Quality", choice));
    EXPECT_THAT(choices("Quality"), ElementsAre("Low", "Medium", "High"));
    // Moving the default choice doesn't change the default.
    EXPECT_STREQ(description<SelectionType::MetaData>("Quality").defaultValue.c_str(), "Low");
}

TEST_F(ConversionSettings, ListDependentSettingsInTheOrderTheyWereLastAdded) {
    ASSERT_TRUE(info.addSelection("Mode", "Auto"));
    // Works like the choices of a selection: the second "Gain" moves behind "Offset".
    for (const char* dependent : {"Gain", "Offset", "Gain"})
        EXPECT_TRUE(info.addDependency("Mode", "Auto", dependent));
    // Dependencies are looked up first by the name of the selection and then by its value.
    EXPECT_THAT(description<SelectionType::MetaData>("Mode").dependencies.at("Mode").at("Auto"),
                ElementsAre(Name("Offset"), Name("Gain")));
}

TEST_F(ConversionSettings, SupportFilesAndCommands) {
    ASSERT_TRUE(info.addFile("Table", "/tmp/a.lut", "Look-up tables", "lut"));
    const auto& file = description<FileType::MetaData>("Table");
    EXPECT_STREQ(file.filter->c_str(), "Look-up tables");
    EXPECT_STREQ(file.extension->c_str(), "lut");

    // Starts with another type and value than the command will pass, so the final comparison can't
    // succeed by accident.
    Value received = false;
    ASSERT_TRUE(info.addCommand("Reset", [&](const Value& value) { received = value; }));
    // The command is called through a copy of the descriptions, which must still lead to the same
    // function.
    const MetaDataMap copy = info.descriptions();
    (*boost::get<CommandType::MetaData>(*copy.find("Reset")->second).command)(Value(5));
    EXPECT_TRUE(received == Value(5));
}

TEST(ConversionSettingValues, AreReturnedOnlyForTheRightType) {
    Values values;
    values["int"] = 5;
    values["large"] = std::int64_t(6);
    values["double"] = 0.5;
    values["text"] = Bastra::String("seven");
    values["bool"] = true;
    values["color"] = Common::Color(1, 2, 3);
    DataConversionWrapper::SettingValuesAccess access(values);

    // The outputs start with values that differ from the stored ones, so a getter that returns
    // true without writing is noticed.
    int integer = -1;
    std::int64_t large = -1;
    double floating = -1;
    char text[Common::ConversionFilter::SettingValues::textSize] = "-1";
    bool boolean = false;
    std::uint8_t color[3] = {};
    // Every getter is tried with every name, and just one name may fit. Most of the failing calls
    // come after or before the one that succeeds, so the checks below also show that a failure
    // doesn't overwrite the output: `integer` is set to 5 first and has to survive six refusals.
    for (const char* name : {"int", "large", "double", "text", "bool", "color", "missing"}) {
        const std::string kind = name;
        EXPECT_EQ(access.getInteger(name, &integer), kind == "int") << name;
        EXPECT_EQ(access.getLargeInteger(name, &large), kind == "large") << name;
        EXPECT_EQ(access.getFloatingPoint(name, &floating), kind == "double") << name;
        EXPECT_EQ(access.getString(name, text), kind == "text") << name;
        EXPECT_EQ(access.getBoolean(name, &boolean), kind == "bool") << name;
        EXPECT_EQ(access.getColor(name, color), kind == "color") << name;
    }
    EXPECT_EQ(integer, 5);
    EXPECT_EQ(large, 6);
    EXPECT_EQ(floating, 0.5);
    EXPECT_STREQ(text, "seven");
    EXPECT_TRUE(boolean);
    EXPECT_THAT(color, ElementsAre(1, 2, 3));
}

TEST(ConversionSettingValues, AreTruncatedToTheFiltersBuffer) {
    Values values;
    values["text"] = Bastra::String(std::string(300, 'x'));
    // One byte more than the 256 that the getter may fill. The mark in the last one reveals
    // writing past the end.
    char text[257];
    text[256] = '!';
    ASSERT_TRUE(DataConversionWrapper::SettingValuesAccess(values).getString("text", text));
    // 255 characters and the terminating zero fill the buffer exactly.
    EXPECT_EQ(text, std::string(255, 'x'));
    EXPECT_EQ(text[256], '!');
    // Strings aren't cut off in the middle of a character.
    values["text"] = Bastra::String(std::string(254, 'x') + "\u00fc!");
    ASSERT_TRUE(DataConversionWrapper::SettingValuesAccess(values).getString("text", text));
    // The umlaut takes two bytes in UTF-8, number 255 and 256, but only 255 fit besides the
    // terminating zero. It is left out as a whole, which leaves 254 characters.
    EXPECT_EQ(text, std::string(254, 'x'));
}

} // namespace
