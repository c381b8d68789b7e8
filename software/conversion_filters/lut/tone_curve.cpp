/*
 * Evaluates a tone curve as brightness, then contrast, then gamma, then gain, and connects its
 * parameters to the host's settings. One table of names, ranges and member pointers serves both
 * declaring and reading, so both use the same names if the caller passes the same prefix.
 */
#include "software/conversion_filters/lut/tone_curve.h"

#include "common/video_processor/lut_setting_names.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Common::Lut {
namespace {

struct CurveSetting {
    const char* name;
    double CurveSettings::*value;
    double minimum, maximum;
    bool isLinear; ///< otherwise, the middle of the slider is 1
};
constexpr CurveSetting curveSettings[] = {
    {"Brightness", &CurveSettings::brightness, -1, 1, true},
    {"Contrast", &CurveSettings::contrast, -1, 1, true},
    {"Gamma", &CurveSettings::gamma, 0.1, 10, false},
    {"Gain", &CurveSettings::gain, 0, 10, false},
};

} // namespace

// Contrast sets the angle of a line: before gamma and gain, -1 gives slope 0 and a constant 0.5, 0
// gives slope 1 and no change, and 1 gives an almost vertical step at 0.5.
ToneCurve::ToneCurve(const CurveSettings& settings)
    : m_brightness(std::clamp(settings.brightness, -1.0, 1.0)),
      m_slope(std::tan((std::clamp(settings.contrast, -1.0, 1.0) + 1) * std::numbers::pi / 4)),
      m_gamma(settings.gamma),
      m_gain(settings.gain) {}

double ToneCurve::operator()(double x) const {
    if (m_gamma <= 0)
        return 0;
    // Brightness -0.5 maps 0..1 to 0..0.5, and 0.5 maps it to 0.5..1, so nothing is cut off.
    const double shifted = m_brightness < 0 ? (1 + m_brightness) * x : x + (1 - x) * m_brightness;
    // Clamped before the power, as a negative base with a fractional exponent would give NaN.
    const double steep = std::clamp(m_slope * (shifted - 0.5) + 0.5, 0.0, 1.0);
    return std::clamp(std::pow(steep, 1 / m_gamma) * m_gain, 0.0, 1.0);
}

void declareCurveSettings(ConversionFilter::SettingsInfo& info, const Bastra::String& prefix) {
    for (const CurveSetting& setting : curveSettings) {
        const Bastra::String name = settingName(prefix, setting.name);
        // Taken from a default CurveSettings, so the declared default can't differ from the one in
        // the struct.
        const double standard = CurveSettings().*setting.value;
        info.addFloatingPoint(name.c_str(), &standard);
        info.setFloatingPointMinimum(name.c_str(), &setting.minimum);
        info.setFloatingPointMaximum(name.c_str(), &setting.maximum);
        if (!setting.isLinear) {
            constexpr double middle = 0.5;
            info.setFloatingPointMidpoint(name.c_str(), &middle, &standard);
        }
        info.setFloatingPointLinear(name.c_str(), &setting.isLinear);
    }
}

void readCurveSettings(ConversionFilter::SettingValues& values, const Bastra::String& prefix,
                       CurveSettings& settings) {
    for (const CurveSetting& setting : curveSettings)
        values.getFloatingPoint(settingName(prefix, setting.name).c_str(), &(settings.*setting.value));
}

} // namespace Common::Lut
