/*
 * Joins an optional prefix and a word with a space, so that plane 0 yields "Red Gain" and an empty
 * prefix yields "Gain". The plane index is checked against the name table before it is used.
 */
#include "common/video_processor/lut_setting_names.h"

#include "common/system/raise.h"

#include <array>

namespace Common::Lut {
namespace {

constexpr std::array planeNames{"Red", "Green", "Blue"};

} // namespace

Bastra::String settingName(const Bastra::String& prefix, const char* word) {
    return prefix.empty() ? word : text(prefix, ' ', word);
}

Bastra::String gainSettingName(const Bastra::String& prefix) {
    return settingName(prefix, "Gain");
}

const char* planeName(unsigned plane) {
    if (plane >= planeNames.size())
        raise("Invalid plane index for color lut conversion settings");
    return planeNames[plane];
}

Bastra::String planeGainSettingName(unsigned plane) {
    return gainSettingName(planeName(plane));
}

} // namespace Common::Lut
