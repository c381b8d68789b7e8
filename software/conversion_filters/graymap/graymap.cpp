#include "software/conversion_filters/lut/lut_filter.h"

using namespace Common::ConversionFilter;
using namespace Common::Lut;

// Applies one tone curve to all samples of a frame, without changing its format.

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    declareCurveSettings(*info, "");
}

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues* values) {
    LutSettings settings;
    readCurveSettings(*values, "", settings.curves[0]);
    settings.curves[1] = settings.curves[2] = settings.curves[0];
    return new LutFilter(settings);
}
