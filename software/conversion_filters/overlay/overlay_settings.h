#pragma once

#include "common/data/color.h"
#include "common/system/profile_file.h"
#include "software/conversion_filters/common/filter_module.h"

#include <string>
#include <vector>

namespace Common::ConversionFilter {

inline constexpr const char* horizontalLocations[] = {"Left", "Center", "Right"};
/// The last two put the text on a band of its own.
inline constexpr const char* verticalLocations[] = {"Top", "Bottom", "Above", "Below"};

/// How and where a text stands in the picture.
struct OverlaySettings {
    std::string horizontal = horizontalLocations[0];
    std::string vertical = verticalLocations[0];
    /// From the edge that the text stands at, in pixels.
    int horizontalOffset = 0;
    int verticalOffset = 0;
    std::string font = "Courier New";
    /// In points
    int size = 14;
    Color color{255, 255, 255};

    /// The user's own defaults. What can't be used in the file counts as missing.
    static OverlaySettings defaults(const ProfileFile& file, int maxOffset);
    /// As the step has them, each default where it has none.
    void read(SettingValues& values);
    /// With these as defaults.
    void declare(SettingsInfo& info, int maxOffset) const;
};

/// A choice in the user's file of defaults.
std::string readChoice(const ProfileFile& file, const char* section, const char* key, Choices choices);

struct ProfileEntry {
    const char* section;
    const char* key;
    const char* value;
};

/// Declares the command that opens the file of defaults for the user. A new file gets the filter's
/// own entries, then those of all overlays.
void declareEditDefaultsCommand(SettingsInfo& info, const char* fileName, std::vector<ProfileEntry> entries);

} // namespace Common::ConversionFilter
