#pragma once

#include "common/data/conversion_step.h"
#include "common/data/frame.h"
#include "common/data/video_format.h"

/// Balances a camera's colours: measures a frame, and puts the gains that make it grey on
/// average into the colour look-up step of the camera's conversions.
namespace Common::ColorBalance {

/// Plain 8-bit colours.
bool isSupportedFormat(VideoFormat format);

/// Factors that bring a frame's mean red and blue to its mean green. All are 1 when a
/// channel is black. Frames of other formats raise.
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

/// The gains as settings of the balancing step.
class ConversionSettings {
public:
    explicit ConversionSettings(const GainSettings& gains);
    const Setting::Values& settings() const { return m_settings; }

private:
    Setting::Values m_settings;
};

/// A sequence without its last balancing step, in two parts: what came before and behind it.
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

/// The two parts with a new balancing step between them.
class BalancedConversion {
public:
    BalancedConversion(const CleanConversion& clean, const Setting::Values& settings);
    const Conversion::Sequence& conversion() const { return m_conversion; }

private:
    Conversion::Sequence m_conversion;
};

} // namespace Common::ColorBalance
