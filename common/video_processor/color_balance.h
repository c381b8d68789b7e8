#pragma once

#include "common/data/conversion_step.h"
#include "common/data/frame.h"
#include "common/data/video_format.h"

/// Balances a camera's colors: measures a frame, and stores the gains that make it gray on average in the
/// lookup table step of the camera's conversion.
namespace Common::ColorBalance {

/// Returns true for plain 8-bit colors.
bool isSupportedFormat(VideoFormat format);

/// The gains that make the means of red and blue equal to the mean of green. If a channel is completely
/// black, all gains are 1. Throws if the frame has an unsupported format.
class GainSettings {
public:
    explicit GainSettings(FrameHandle frame);

    double red() const { return m_red; }
    double green() const { return 1; }
    double blue() const { return m_blue; }

private:
    double m_red = 1;
    double m_blue = 1;
};

/// The gains as settings for the balancing step.
class ConversionSettings {
public:
    explicit ConversionSettings(const GainSettings& gains);
    const Setting::Values& settings() const { return m_settings; }

private:
    Setting::Values m_settings;
};

/// A sequence without its last balancing step, split into the steps before and after it.
class CleanConversion {
public:
    CleanConversion() = default;
    explicit CleanConversion(const Conversion::Sequence& sequence);

    const Conversion::Sequence& stepsBefore() const { return m_stepsBefore; }
    const Conversion::Sequence& stepsAfter() const { return m_stepsAfter; }

private:
    Conversion::Sequence m_stepsBefore;
    Conversion::Sequence m_stepsAfter;
};

/// The sequence with a new balancing step between the two parts.
class BalancedConversion {
public:
    BalancedConversion(const CleanConversion& clean, const Setting::Values& settings);
    const Conversion::Sequence& conversion() const { return m_conversion; }

private:
    Conversion::Sequence m_conversion;
};

} // namespace Common::ColorBalance
