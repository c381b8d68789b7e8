/*
 * Builds a step list in which decoding comes first: splits the chosen steps by name, falls back to
 * the camera's decoding step if they have none, and then appends the rest in their old order.
 */
#include "application/engine/hosting/decoding_step.h"

#include "application/engine/hosting/data_conversion_sequence.h"

namespace Ostrel {

using Bastra::DataConversionWrapper;
using ConversionSequence = DataConversionWrapper::Sequence;

SplitConversion::SplitConversion(const Common::Conversion::Sequence& steps) {
    for (const Common::Conversion::Step& step : steps)
        (DataConversionWrapper::isSameFilter(step.name, "h264cvt") ? decoding : others).push_back(step);
}

Common::Conversion::Sequence withDecodingStep(const Common::Conversion::Sequence& chosen,
                                              const Common::Conversion::Sequence& cameraConversion) {
    const SplitConversion split(chosen);
    // Only the decoding steps of `cameraConversion` are ever used. With chosen steps A, h264cvt, B
    // the result is h264cvt, A, B.
    Common::Conversion::Sequence steps =
        split.decoding.empty() ? SplitConversion(cameraConversion).decoding : split.decoding;
    for (Common::Conversion::Step& step : steps)
        if (!ConversionSequence::isEnabled(step))
            step.settings[ConversionSequence::enabledSetting] = true;
    for (const Common::Conversion::Step& step : split.others)
        steps.push_back(step);
    return steps;
}

} // namespace Ostrel
