/*
 * Holds the rules for the settings of a text overlay: their names, limits, defaults and grouping.
 * `defaults` builds the settings from a profile file, `declare` describes them with their present
 * values, and `read` replaces these by the stored values. So an object should have its defaults
 * before the other two are called. Another command lets the user edit the profile file, which is
 * created from the built-in entries if it doesn't exist.
 */
#include "software/conversion_filters/overlay/overlay_settings.h"

#include "common/system/raise.h"

#include <QDesktopServices>
#include <QFileInfo>
#include <QUrl>

#include <algorithm>

namespace Common::ConversionFilter {

namespace {

// The names of the settings, and of the keys in the file with the defaults if these are different
constexpr char horizontalName[] = "Horizontal";
constexpr char horizontalOffsetName[] = "Horizontal Offset";
constexpr char verticalName[] = "Vertical";
constexpr char verticalOffsetName[] = "Vertical Offset";
constexpr char fontName[] = "Font";
// Only the setting has this name. In the file, the size is found under `pointSizeKey`, and the
// color is split into the keys "Red", "Green" and "Blue".
constexpr char sizeName[] = "Size";
constexpr char colorName[] = "Color";
constexpr char locationSection[] = "Location", fontSection[] = "Font", pointSizeKey[] = "PointSize";

// The step is only declared. A size of 15 that is read from the file or the stored values stays
// 15.
constexpr int minSize = 8, maxSize = 100, sizeStep = 2;
// A named constant, because `declare` needs its address.
constexpr int noOffset = 0;

// These are only written to a new file. For an entry missing in an existing file, `defaults` has
// its own fallbacks, so a change here may be needed there too.
constexpr ProfileEntry builtInEntries[] = {
    {locationSection, horizontalName, "Left"},
    {locationSection, horizontalOffsetName, "0"},
    {locationSection, verticalName, "Top"},
    {locationSection, verticalOffsetName, "0"},
    {fontSection, fontName, "Courier New"},
    {fontSection, pointSizeKey, "14"},
    {fontSection, "Red", "255"},
    {fontSection, "Green", "255"},
    {fontSection, "Blue", "255"},
};

// A file that exists is opened as it is, so that the user's changes aren't overwritten.
void openDefaults(const ProfileFile& file, const std::vector<ProfileEntry>& entries) {
    const QString path = QString::fromStdString(file.path());
    if (!QFileInfo::exists(path))
        for (const auto& [section, key, value] : entries)
            if (!file.writeText(section, key, value))
                raise(text("The file \"", file.path(), "\" can't be written."));
    if (!QDesktopServices::openUrl(QUrl::fromLocalFile(path)))
        raise(text("No program opens the file \"", file.path(), "\"."));
}

} // namespace

// Upper and lower case matter: "left" isn't "Left". An unknown value gives the first choice, so
// `choices` must not be empty.
std::string readChoice(const ProfileFile& file, const char* section, const char* key, Choices choices) {
    const std::string value = file.readText(section, key, choices.front());
    const auto found = std::ranges::find(choices, value);
    return found == choices.end() ? choices.front() : *found;
}

OverlaySettings OverlaySettings::defaults(const ProfileFile& file, int maxOffset) {
    const auto offset = [&](const char* key) {
        // With a maximum of 100, 150 becomes 100 and -5 becomes 0. The maximum must not be
        // negative, because `std::clamp` needs ordered limits.
        return std::clamp(file.readInt(locationSection, key, noOffset), noOffset, maxOffset);
    };
    // If the file has no colors, the text is white.
    const auto shade = [&](const char* key) { return std::uint8_t(file.readInt(fontSection, key, 255)); };
    OverlaySettings settings;
    settings.horizontal = readChoice(file, locationSection, horizontalName, horizontalLocations);
    settings.horizontalOffset = offset(horizontalOffsetName);
    settings.vertical = readChoice(file, locationSection, verticalName, verticalLocations);
    settings.verticalOffset = offset(verticalOffsetName);
    // The fallbacks for the font and the size are the initial values of a new `OverlaySettings`.
    settings.font = file.readText(fontSection, fontName, settings.font);
    settings.size = std::clamp(file.readInt(fontSection, pointSizeKey, settings.size), minSize, maxSize);
    settings.color = Color(shade("Red"), shade("Green"), shade("Blue"));
    return settings;
}

// A value that isn't stored leaves the member unchanged, so what `defaults` found remains in
// effect.
void OverlaySettings::read(SettingValues& values) {
    horizontal = getSelectionSetting(values, horizontalName, horizontal.c_str(), horizontalLocations);
    // With a damaged offset, the text may be outside the picture, but calculations must not overflow.
    constexpr int maxStoredOffset = 1 << 20;
    // Negative offsets are kept here, unlike in `defaults`. An offset of 2000000000 becomes
    // 1048576, which leaves ample room for the subtractions in `OverlayFilter::column` and
    // `OverlayFilter::row`.
    if (values.getInteger(horizontalOffsetName, &horizontalOffset))
        horizontalOffset = std::clamp(horizontalOffset, -maxStoredOffset, maxStoredOffset);
    vertical = getSelectionSetting(values, verticalName, vertical.c_str(), verticalLocations);
    if (values.getInteger(verticalOffsetName, &verticalOffset))
        verticalOffset = std::clamp(verticalOffset, -maxStoredOffset, maxStoredOffset);
    char name[SettingValues::textSize];
    if (values.getString(fontName, name))
        font = name;
    // The size is compared as an unsigned number: 5 becomes 8, but -1 becomes a very large number
    // and then 100.
    if (values.getInteger(sizeName, &size))
        size = int(std::clamp<unsigned>(unsigned(size), minSize, maxSize));
    std::uint8_t rgb[3];
    if (values.getColor(colorName, rgb))
        color = Color(rgb[0], rgb[1], rgb[2]);
}

void OverlaySettings::declare(SettingsInfo& info, int maxOffset) const {
    // `read` doesn't apply `maxOffset`. It has a much wider range of its own, so a stored offset
    // beyond this maximum is still used.
    const auto addOffset = [&](const char* name, int value) {
        info.addInteger(name, &value);
        info.setIntegerMinimum(name, &noOffset);
        info.setIntegerMaximum(name, &maxOffset);
    };
    addSelectionSetting(info, horizontalName, horizontal.c_str(), horizontalLocations);
    addOffset(horizontalOffsetName, horizontalOffset);
    addSelectionSetting(info, verticalName, vertical.c_str(), verticalLocations);
    addOffset(verticalOffsetName, verticalOffset);
    info.addFont(fontName, font.c_str());
    info.addInteger(sizeName, &size);
    info.setIntegerMinimum(sizeName, &minSize);
    info.setIntegerMaximum(sizeName, &maxSize);
    info.setIntegerStep(sizeName, &sizeStep);
    const std::uint8_t rgb[] = {color.red, color.green, color.blue};
    info.addColor(colorName, rgb);

    // With these three choices, `OverlayFilter` doesn't use the offset: it centers the text or
    // aligns it with the outer edge of the band.
    info.addDependency(horizontalName, "Center", horizontalOffsetName);
    info.addDependency(verticalName, "Above", verticalOffsetName);
    info.addDependency(verticalName, "Below", verticalOffsetName);
    // The two loops name the settings one by one, so a new setting needs to be added to one of
    // them to get a group.
    for (const char* name : {horizontalName, horizontalOffsetName, verticalName, verticalOffsetName})
        info.setGroup(name, "Location", 0);
    for (const char* name : {fontName, sizeName, colorName})
        info.setGroup(name, "Font", 0);
}

void declareEditDefaultsCommand(SettingsInfo& info, const char* fileName, std::vector<ProfileEntry> entries) {
    // The caller's entries come first, so they are also written first to a new file.
    entries.insert(entries.end(), std::begin(builtInEntries), std::end(builtInEntries));
    // The command runs after this function has returned, so it owns the file object and the list
    // of entries.
    info.addCommand("Edit Default Values", [file = ProfileFile(fileName), entries = std::move(entries)](
                                               const Setting::Value&) { openDefaults(file, entries); });
}

} // namespace Common::ConversionFilter
