#pragma once

#include "supplementary/devicedrivers/common/problem.h"

#include <cstdint>
#include <string>

namespace DeviceDriver {

// What the user reads of frames that a recording misses

/// At the first one.
inline Problem firstFrameLostProblem() {
    return {"At least one frame was dropped during acquisition.  The total frame drops will be logged at the "
            "end of acquisition.",
            "Frame dropped during acquisition."};
}

/// At the end.
inline Problem totalFramesLostProblem(std::uint64_t count, const std::string& reason) {
    return {"Dropped " + std::to_string(count) + " frames. " + reason, "Frame drops during acquisition."};
}

} // namespace DeviceDriver
