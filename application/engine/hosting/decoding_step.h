#pragma once

#include "common/data/conversion_step.h"

namespace Ostrel {

/// Separates the decoding step of a conversion from its other steps. The decoding step decompresses frames
/// that the camera has compressed itself (`CompressedFrame`). It must get every frame, because each frame may
/// depend on earlier ones, and it must run before all other steps.
struct SplitConversion {
    /// Empty if the camera sends uncompressed frames.
    Common::Conversion::Sequence decoding;
    Common::Conversion::Sequence others;

    explicit SplitConversion(const Common::Conversion::Sequence& steps);
};

/// Returns the steps for code that needs uncompressed pictures: the `chosen` steps, with an enabled decoding
/// step in front if they or the camera's conversion contain one.
Common::Conversion::Sequence withDecodingStep(const Common::Conversion::Sequence& chosen,
                                              const Common::Conversion::Sequence& cameraConversion);

} // namespace Ostrel
