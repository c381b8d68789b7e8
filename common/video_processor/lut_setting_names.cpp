#include "common/video_processor/lut_setting_names.h"

#include "common/system/raise.h"

#include <array>

namespace Common::Lut {
namespace {

constexpr std::array planeNames{"Red", "Green", "Blue"};

} // namespace

Bastra::String gainSettingName(const Bastra::String& prefix) {
    return prefix.empty() ? "Gain" : text(prefix, " Gain");
}

Bastra::String planeGainSettingName(unsigned plane) {
    checkPlaneIndex(plane);
    return gainSettingName(planeNames[plane]);
}

void checkPlaneIndex(unsigned plane) {
    if (plane >= planeNames.size())
        raise("Invalid plane index for color lut conversion settings");
}

} // namespace Common::Lut
