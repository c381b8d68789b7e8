#pragma once

#include "common/data/conversion_step.h"

namespace Ostrel {

/// A conversion with its decoding step apart. That makes pictures of what the camera itself has
/// compressed (`CompressedFrame`): it has to see every frame, for each needs those before it, and no
/// other step can do anything before.
struct SplitConversion {
    /// Empty for a camera that sends pixels.
    Common::Conversion::Sequence decoding;
    Common::Conversion::Sequence others;

    explicit SplitConversion(const Common::Conversion::Sequence& steps);
};

/// The steps for whoever can only use pictures: those chosen, and in front of them the decoding step of
/// the camera's own conversion, if it has one.
Common::Conversion::Sequence withDecodingStep(const Common::Conversion::Sequence& chosen,
                                              const Common::Conversion::Sequence& cameraConversion);

} // namespace Ostrel
