/*
 * Pins down how data types and conversion steps are written to text and XML archives, and checks
 * that they can be read back. The helpers build on each other: one writes a value to a string, one
 * reads it, and two combine both for a round trip. Literal texts are compared as well, because a
 * round trip alone wouldn't notice a changed format that makes older archives unreadable.
 */
#include "common/data/archive.h"

#include <gtest/gtest.h>

#include <limits>
#include <sstream>

namespace Common {
namespace {

template <typename Archive, typename T>
std::string stored(const T& value) {
    std::ostringstream text;
    // Without the header, the text contains only the value. Reading must use the same flag, or it
    // would take the first values for a header. XML archives need a name for each value.
    Archive(text, boost::archive::no_header) << boost::serialization::make_nvp("value", value);
    return text.str();
}

// The initial value is overwritten by reading. Passing a filled one shows whether old content
// remains.
template <typename Archive, typename T>
T loaded(const std::string& text, T value = {}) {
    std::istringstream stream(text);
    Archive(stream, boost::archive::no_header) >> boost::serialization::make_nvp("value", value);
    return value;
}

template <typename T>
T throughText(const T& value) {
    return loaded<boost::archive::text_iarchive, T>(stored<boost::archive::text_oarchive>(value));
}

template <typename T>
T throughXml(const T& value) {
    return loaded<boost::archive::xml_iarchive, T>(stored<boost::archive::xml_oarchive>(value));
}

// Text archives also contain line breaks, which would make the expected texts hard to write.
std::string flat(std::string text) {
    for (char& character : text)
        if (character == '\n')
            character = ' ';
    return text;
}

// Has one setting of each kind. 2^40 needs more than 32 bits, and 0.1 has no exact binary form, so
// lost digits would show.
Conversion::Step stepWithAllKinds() {
    Conversion::Step step("Look Up", {}, true);
    step.settings["bool"] = true;
    step.settings["color"] = Color(1, 2, 255);
    step.settings["double"] = 0.1;
    step.settings["int"] = -5;
    step.settings["large"] = std::int64_t(1) << 40;
    step.settings["text"] = Bastra::String("two words");
    return step;
}

} // namespace

TEST(Archive, KeepsTheStoredFormatOfDataTypes) {
    const DataTypeHandle type = VideoDataType::create(12, 640, 1280, 480, VideoFormat::BayerRggb);
    type->getMutableAttribute(DataType::Attribute::FrameRate) = 29.97;
    type->getMutableAttribute(DataType::Attribute::Interlaced) = true;
    // The frame rate is written with enough digits to restore the same double. The large number is
    // 2^64 - 1, a mask with all bits set.
    EXPECT_EQ(flat(stored<boost::archive::text_oarchive>(type)),
              "0 1 1 13 VideoDataType 1 0 0 0 0 0 0 4 1 0 1 0 0 0 6 1 0 2 3 12 640 1280 480 "
              "2.99699999999999989e+01 1 0 0 18446744073709551615 640 480 ");
    EXPECT_TRUE(throughText(type)->equals(type));
    EXPECT_TRUE(throughXml(type)->equals(type));
    EXPECT_EQ(throughText(DataTypeHandle()), nullptr);

    const std::string xml = stored<boost::archive::xml_oarchive>(type);
    std::size_t position = 0;
    for (const char* expected :
         {"class_name=\"VideoDataType\"", "<DataType", "<Impl", "<scoped_ptr", "<Type>0", "<Impl",
          "<scoped_ptr", "<Format>3", "<BitDepth>12", "<Width>640", "<Stride>1280", "<Height>480",
          "<FrameRate>2.99", "<Interlaced>1", "<PackType>0", "<FieldType>0", "<ReductionBitMask>1844",
          "<OriginalWidth>640", "<OriginalHeight>480"}) {
        // Each search starts where the last one ended, so the order is checked too.
        position = xml.find(expected, position);
        ASSERT_NE(position, std::string::npos) << expected << " in " << xml;
    }
}

TEST(Archive, KeepsTheStoredFormatOfConversionSteps) {
    Conversion::Step step("Scale", {}, true);
    step.settings["Width"] = 50;
    EXPECT_EQ(flat(stored<boost::archive::text_oarchive>(step)),
              "0 1 5 Scale 0 0 1 0 0 0 5 Width 1 0 0 0 50 1 ");
    // Version 0 didn't have the last value.
    EXPECT_EQ(loaded<boost::archive::text_iarchive>("0 0 5 Scale 0 0 1 0 0 0 5 Width 1 0 0 0 50",
                                                    stepWithAllKinds()),
              Conversion::Step("Scale", step.settings, true));
    EXPECT_FALSE(
        loaded<boost::archive::text_iarchive>("0 0 5 Scale 0 0 0 0", Conversion::Step()).applyClient);
}

TEST(Archive, RestoresConversionSequencesUnchanged) {
    Conversion::Sequence sequence;
    EXPECT_EQ(throughText(sequence), sequence);
    for (int count = 0; count < 3; ++count) {
        sequence.push_back(stepWithAllKinds());
        // Only the first step changes, which leaves 2, -5 and -5 in the end. Steps in the wrong
        // order would compare as different.
        sequence.front().settings["int"] = count;
    }
    EXPECT_EQ(throughText(sequence), sequence);
    EXPECT_EQ(throughXml(sequence), sequence);
}

TEST(Archive, StoresInfinityAndNanAsZero) {
    const DataTypeHandle type = VideoDataType::create(8, 1, 1, 1, VideoFormat::Monochrome);
    // Streams can write "inf" and "nan" but not read them as numbers, so zero is stored instead.
    type->getMutableAttribute(DataType::Attribute::FrameRate) = std::numeric_limits<double>::infinity();
    EXPECT_EQ(boost::get<double>(throughText(type)->getAttribute(DataType::Attribute::FrameRate)), 0);
    Conversion::Step step("Balance");
    step.settings["Gain"] = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(boost::get<double>(throughText(step).settings["Gain"]), 0);
}

TEST(Archive, ThrowsIfACountExceedsTheStoredItems) {
    // The text announces 10^12 steps but contains one.
    const std::string text = "0 0 1000000000000 1 0 1 5 Scale 0 0 0 0 0 1";
    EXPECT_THROW(loaded<boost::archive::text_iarchive>(text, Conversion::Sequence()), std::exception);
}

} // namespace Common
