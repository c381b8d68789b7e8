#pragma once

#include "common/bastra/string.h"

/// The names of the settings for filters with lookup tables.
namespace Common::Lut {

/// Returns the prefix, a space and the word. If the prefix is empty, returns only the word.
Bastra::String settingName(const Bastra::String& prefix, const char* word);
/// Returns the name of the setting for the gain.
Bastra::String gainSettingName(const Bastra::String& prefix);
/// Returns the prefix for the planes 0 (red), 1 (green) and 2 (blue). Throws for other planes.
const char* planeName(unsigned plane);
Bastra::String planeGainSettingName(unsigned plane);

} // namespace Common::Lut
