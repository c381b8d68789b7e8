#pragma once

#include "interfaces/conversion_filter.h"

#include <cstdint>
#include <span>

namespace Common::Lut {

/// The user's settings for a tone curve.
struct CurveSettings {
    double brightness = 0;
    double contrast = 0;
    double gamma = 1;
    double gain = 1;

    bool operator==(const CurveSettings&) const = default;
};

/// A function from 0..1 to 0..1.
class ToneCurve {
public:
    explicit ToneCurve(const CurveSettings& settings);
    double operator()(double x) const;

    /// Fills a table with the result for each sample. Samples have `inputBits`, and their higher bits are
    /// ignored. Results have `outputBits`.
    template <typename Sample>
    void tabulate(std::span<Sample> table, unsigned inputBits, unsigned outputBits) const {
        const unsigned maxInput = (1U << inputBits) - 1, full = (1U << outputBits) - 1;
        for (std::size_t i = 0; i < table.size(); ++i)
            table[i] = static_cast<Sample>(full * (*this)(double(i & maxInput) / maxInput));
    }

private:
    const double m_brightness, m_slope, m_gamma, m_gain;
};

/// Declares the four settings of a curve. Their names begin with `prefix`.
void declareCurveSettings(ConversionFilter::SettingsInfo& info, const Bastra::String& prefix);
/// Settings that don't exist keep their value.
void readCurveSettings(ConversionFilter::SettingValues& values, const Bastra::String& prefix,
                       CurveSettings& settings);

} // namespace Common::Lut
