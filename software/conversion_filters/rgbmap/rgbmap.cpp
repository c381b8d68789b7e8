#include "common/video_processor/lut_setting_names.h"
#include "software/conversion_filters/lut/lut_filter.h"

using namespace Common::ConversionFilter;
using namespace Common::Lut;

// Applies a tone curve to each color, and changes the saturation. The color balance stores its gains in the
// settings of this filter.

namespace {

constexpr char saturationName[] = "Saturation";

} // namespace

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    for (unsigned plane = 0; plane < 3; ++plane)
        declareCurveSettings(*info, planeName(plane));
    constexpr double none = 0, minSaturation = -1, maxSaturation = 1;
    constexpr bool isLinear = true;
    info->addFloatingPoint(saturationName, &none);
    info->setFloatingPointMinimum(saturationName, &minSaturation);
    info->setFloatingPointMaximum(saturationName, &maxSaturation);
    info->setFloatingPointLinear(saturationName, &isLinear);
}

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues* values) {
    LutSettings settings;
    settings.convertsGrayToRgb = true;
    for (unsigned plane = 0; plane < 3; ++plane)
        readCurveSettings(*values, planeName(plane), settings.curves[plane]);
    values->getFloatingPoint(saturationName, &settings.saturation);
    return new LutFilter(settings);
}
