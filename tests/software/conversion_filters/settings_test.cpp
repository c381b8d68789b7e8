/*
 * Pins down the settings that the conversion filters offer: their names, order, defaults, limits
 * and choices. For each filter in a table, the test turns the settings into text, one line per
 * setting, by applying a visitor to each description. The text is compared with the expected text
 * as a whole, so a renamed, reordered or added setting in a listed filter fails the test until the
 * table is updated.
 */
#include "tests/software/conversion_filters/filter_step.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Common::Setting;

namespace {

/// Writes a setting's default, its limits or choices, and the settings that its choices show.
struct Describe : boost::static_visitor<> {
    // Being a reference, the stream can be written to from the const call operators, which are
    // needed because the visitor is passed as a temporary. It must outlive the visitor.
    std::ostream& out;

    explicit Describe(std::ostream& out) : out(out) {}

    // Shared by integers and floating point numbers. Limits are optional on either side: a minimum
    // of 0 alone prints as "0 (0..)", and without limits only the default appears.
    template <typename Number>
    void number(const Number& number) const {
        out << number.defaultValue;
        if (!number.minimum && !number.maximum)
            return;
        out << " (";
        if (number.minimum)
            out << *number.minimum;
        out << "..";
        if (number.maximum)
            out << *number.maximum;
        out << ")";
    }

    void operator()(const IntegerType::MetaData& integer) const { number(integer); }
    void operator()(const FloatingPointType::MetaData& floating) const {
        number(floating);
        // Marks settings whose scale is not linear, such as "Gamma 1 (0.1..10) curved".
        out << (floating.linear ? "" : " curved");
    }
    void operator()(const BooleanType::MetaData& flag) const { out << (flag.defaultValue ? "on" : "off"); }
    void operator()(const ColorType::MetaData& color) const {
        const auto& [red, green, blue] = color.defaultValue;
        // The casts make the components print as numbers even if their type is a character type.
        out << int(red) << "," << int(green) << "," << int(blue);
    }
    void operator()(const FileType::MetaData& file) const { out << "*." << file.extension.value_or(""); }
    void operator()(const SelectionType::MetaData& selection) const {
        out << selection.defaultValue << " of";
        // The named object stays alive while the loop walks through its list.
        const SelectionType::PossibleValue::DisplayOrder choices(selection.possibleValues);
        for (const Bastra::String& choice : choices.list())
            out << " [" << choice << "]";
        // Choices are printed above in display order, but their dependencies follow the order of
        // the container, which is why "Blue" precedes "Red" in the expected text. Choices without
        // an entry here are left out.
        for (const auto& [name, byChoice] : selection.dependencies)
            for (const auto& [choice, shown] : byChoice) {
                out << "; " << choice << ":";
                for (const Name& setting : shown)
                    out << " " << setting;
            }
    }
    // Takes the setting types that have no overload of their own, such as texts and fonts, and
    // prints just the default. For an exact match, overload resolution prefers the functions
    // above.
    template <typename Other>
    void operator()(const Other& other) const {
        out << other.defaultValue;
    }
};

// Follows directly after a default, as in "Red Pixel 3,2", and ends the line itself.
const char pixels[] =
    " of [Pixel 1,1] [Pixel 2,1] [Pixel 3,1] [Pixel 4,1] [Pixel 1,2] [Pixel 2,2] [Pixel 3,2] "
    "[Pixel 4,2] [Pixel 1,3] [Pixel 2,3] [Pixel 3,3] [Pixel 4,3] [Pixel 1,4] [Pixel 2,4] "
    "[Pixel 3,4] [Pixel 4,4]\n";
const char gains[] = " RGB Gain Red Balance Green Balance Blue Balance Mono Gain";

// The settings that both overlay filters have in common; only the largest offset differs, and it
// applies to both directions.
std::string overlay(int maxOffset) {
    const std::string offset = "Offset 0 (0.." + std::to_string(maxOffset) + ")\n";
    return "Horizontal Left of [Left] [Center] [Right]; Center: Horizontal Offset\nHorizontal " + offset +
           "Vertical Top of [Top] [Bottom] [Above] [Below]; Above: Vertical Offset; Below: Vertical Offset\n"
           "Vertical " +
           offset + "Font Courier New\nSize 14 (8..100)\nColor 255,255,255\nEdit Default Values 0\n";
}

// The prefix has to bring its own trailing space, as in "Red ". An empty one gives the plain names
// used by "graymap".
std::string toneCurve(const std::string& prefix) {
    return prefix + "Brightness 0 (-1..1)\n" + prefix + "Contrast 0 (-1..1)\n" + prefix +
           "Gamma 1 (0.1..10) curved\n" + prefix + "Gain 1 (0..10) curved\n";
}

// Maps a filter to the text of all its settings. Where an entry is joined from several literals, a
// std::string has to come early in the chain, as two literals can't be added with +.
const std::pair<const char*, std::string> filters[] = {
    {"graymap", toneCurve("")},
    {"nuccvt", "Gain *.gdf\nOffset *.shf\nSensor Defect *.sdf\n"},
    {"rgbmap", toneCurve("Red ") + toneCurve("Green ") + toneCurve("Blue ") + "Saturation 0 (-1..1)\n"},
    {"scale", "Horizontal Resolution 50\nVertical Resolution 50\nResolutions are Percentages on\n"},
    {"rotate", "Rotation 90 of [90] [180] [270]\nDirection Clockwise of [Clockwise] [Counter-clockwise]\n"},
    {"roi", "X-Offset 0 (0..)\nY-Offset 0 (0..)\nWidth 0 (0..)\nHeight 0 (0..)\nCenter off\nCrop on\n"},
    {"normalize", "Min 0 (0..65535)\nMax 65535 (0..65535)\n"},
    {"crosshairs", "Color 255,255,255\nThickness 2 (1..)\nSize 3 (1..100)\n"},
    {"spectralsplit",
     std::string("Pre Processing Method Pixel Location of [Calibration File] [Pixel Location]; Calibration "
                 "File: Red Green Blue Mono; Pixel Location: Calibration File\nCalibration File *.csv\n") +
         "Red Pixel 3,2" + pixels + "Green Pixel 1,2" + pixels + "Blue Pixel 3,4" + pixels +
         "Mono Pixel 1,4" + pixels +
         "Display Plane All of [All] [Red] [Green] [Blue] [Mono] [Pre-Processed] [RGB] "
         "[RGB + Mono (Horizontal)] [RGB + Mono (Vertical)]; All:" +
         gains + "; Blue:" + gains + "; Green:" + gains + "; Mono:" + gains + "; Pre-Processed:" + gains +
         "; RGB: Mono Gain; Red:" + gains +
         "\nRed Balance 1 (1..10) curved\nGreen Balance 1 (1..10) curved\nBlue Balance 1 (1..10) curved\n"
         "RGB Gain 1 (1..10) curved\nMono Gain 1 (1..10) curved\n"},
    {"captionoverlay", "Text \n" + overlay(15360)},
    {"tsoverlay", "Format Local of [Local] [UTC] [Julian] [UTC Day-of-Year] [Elapsed (HH::MM::SS)] "
                  "[Elapsed (Seconds)]\nPrecision 3 (0..6)\n" +
                      overlay(4096)},
    {"yuvcvt", "Format Auto of [Auto] [YCbCr 4:2:2 [BT.601]] [CbYCr 4:2:2 [BT.601]] [YCbCr 4:2:2 [BT.709]] "
               "[CbYCr 4:2:2 [BT.709]] [YUV 4:2:2] [UYV 4:2:2]\nConvert To 48-bit RGB off\n"
               "Preserve Original Pixel Values off\n"},
};

TEST(FilterSettings, HaveTheExpectedDescriptions) {
    for (const auto& [name, expected] : filters) {
        // A fresh stream per filter keeps the descriptions apart.
        std::ostringstream text;
        const DisplayOrder order(filterStep(name).settingsInfo());
        for (const auto& [setting, description] : order.list()) {
            text << setting << " ";
            boost::apply_visitor(Describe(text), *description);
            text << "\n";
        }
        // The name tells which filter failed, since the loop goes on after a mismatch.
        EXPECT_EQ(text.str(), expected) << name;
    }
}

} // namespace
