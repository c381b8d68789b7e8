#pragma once

#include "common/bastra/string.h"

/// The names under which the look-up-table filters keep their settings.
namespace Common::Lut {

/// The word behind the prefix and a blank; alone when the prefix is empty.
Bastra::String settingName(const Bastra::String& prefix, const char* word);
/// For "Gain".
Bastra::String gainSettingName(const Bastra::String& prefix);
/// The prefix of the planes red 0, green 1 and blue 2; others raise.
const char* planeName(unsigned plane);
Bastra::String planeGainSettingName(unsigned plane);

} // namespace Common::Lut
