#pragma once

#include "software/conversion_filters/common/filter_module.h"
#include "software/conversion_filters/lut/tone_curve.h"

#include <array>
#include <functional>

namespace Common::Lut {

struct LutSettings {
    /// Of red, green and blue.
    std::array<CurveSettings, 3> curves;
    /// -1 makes 8-bit colours gray, 1 gives them their full saturation, 0 leaves it alone.
    double saturation = 0;
    /// Monochrome frames become RGB24. Else they go by the first curve.
    bool convertsGrayToRgb = false;
};

/// Maps each sample with the tone curve of its color, using lookup tables. The filters rgbmap and graymap are
/// both made with this class.
///
/// Frames whose format has no tables pass unchanged. Packed frames never get here: this filter uses the older
/// interface for plain buffers, whose `LegacyFormat` can't describe them, so the host rejects them.
class LutFilter : public ConversionFilter::Interface {
public:
    explicit LutFilter(const LutSettings& settings) : m_settings(settings) {}

    /// False when the rows are shorter than their pixels.
    bool outputFormat(const LegacyFormat& in, LegacyFormat& out) override;
    /// Takes frames of the format that `outputFormat` was asked for last.
    bool processBuffer(const std::uint8_t* in, std::uint8_t* out) override;

private:
    const LutSettings m_settings;
    LegacyFormat m_input{}, m_output{};
    std::size_t m_rowBytes = 0; ///< of the result's pixels; 0 behind them
    std::function<void(const std::uint8_t* in, std::uint8_t* out)> m_mapRow;
};

} // namespace Common::Lut
