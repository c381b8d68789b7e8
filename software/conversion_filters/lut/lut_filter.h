#pragma once

#include "software/conversion_filters/common/filter_module.h"
#include "software/conversion_filters/lut/tone_curve.h"

#include <array>
#include <functional>

namespace Common::Lut {

struct LutSettings {
    /// For red, green and blue.
    std::array<CurveSettings, 3> curves;
    /// -1 makes 8-bit colors gray, 1 gives them full saturation, 0 doesn't change them.
    double saturation = 0;
    /// If true, monochrome frames become RGB24. Otherwise, only the first curve applies to them.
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

    /// Returns false if the rows are shorter than their pixels.
    bool outputFormat(const LegacyFormat& in, LegacyFormat& out) override;
    /// Processes a frame in the format that was last passed to `outputFormat`.
    bool processBuffer(const std::uint8_t* in, std::uint8_t* out) override;

private:
    const LutSettings m_settings;
    LegacyFormat m_input{}, m_output{};
    std::size_t m_rowBytes = 0; ///< size of the result's pixels in a row; the rest of the row is 0
    std::function<void(const std::uint8_t* in, std::uint8_t* out)> m_mapRow;
};

} // namespace Common::Lut
