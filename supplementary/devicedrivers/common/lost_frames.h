#pragma once

#include "supplementary/devicedrivers/common/problem.h"

#include <cstdint>
#include <string>

namespace DeviceDriver {

// Messages about frames that are missing in a recording

/// Reported when the first frame is lost.
inline Problem firstFrameLostProblem() {
    return {"At least one frame was dropped during acquisition.  The total frame drops will be logged at the "
            "end of acquisition.",
            "Frame dropped during acquisition."};
}

/// Reported at the end of the recording.
inline Problem totalFramesLostProblem(std::uint64_t count, const std::string& reason) {
    return {"Dropped " + std::to_string(count) + " frames. " + reason, "Frame drops during acquisition."};
}

} // namespace DeviceDriver
