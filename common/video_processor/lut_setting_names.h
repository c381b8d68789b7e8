#pragma once

#include "common/bastra/string.h"

/// The names under which the look-up-table filters keep their settings.
namespace Common::Lut {

/// "Gain" behind the prefix and a blank; alone when the prefix is empty.
Bastra::String gainSettingName(const Bastra::String& prefix);
/// For the planes red 0, green 1 and blue 2; others raise.
Bastra::String planeGainSettingName(unsigned plane);
void checkPlaneIndex(unsigned plane);

} // namespace Common::Lut
