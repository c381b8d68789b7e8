#pragma once

#include "common/data/color.h"
#include "common/system/profile_file.h"
#include "software/conversion_filters/common/filter_module.h"

#include <string>
#include <vector>

namespace Common::ConversionFilter {

inline constexpr const char* horizontalLocations[] = {"Left", "Center", "Right"};
/// With the last two, the text has a separate band.
inline constexpr const char* verticalLocations[] = {"Top", "Bottom", "Above", "Below"};

/// The position and appearance of a text in the picture.
struct OverlaySettings {
    std::string horizontal = horizontalLocations[0];
    std::string vertical = verticalLocations[0];
    /// Distance from the edge of the picture, in pixels.
    int horizontalOffset = 0;
    int verticalOffset = 0;
    std::string font = "Courier New";
    /// In points
    int size = 14;
    Color color{255, 255, 255};

    /// Returns the user's defaults. Unknown choices in the file are ignored. Offsets and the size are limited
    /// to their valid ranges.
    static OverlaySettings defaults(const ProfileFile& file, int maxOffset);
    /// Reads the settings of the step. Settings that don't exist keep their default.
    void read(SettingValues& values);
    /// Declares the settings, with the current values as defaults.
    void declare(SettingsInfo& info, int maxOffset) const;
};

/// Returns a choice from the user's file with defaults.
std::string readChoice(const ProfileFile& file, const char* section, const char* key, Choices choices);

struct ProfileEntry {
    const char* section;
    const char* key;
    const char* value;
};

/// Declares the command that opens the file with the defaults for the user. If the file doesn't exist yet, it
/// is created with the filter's own entries, followed by those of all overlays.
void declareEditDefaultsCommand(SettingsInfo& info, const char* fileName, std::vector<ProfileEntry> entries);

} // namespace Common::ConversionFilter
