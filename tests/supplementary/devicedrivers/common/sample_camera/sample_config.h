#pragma once

#include <cstdint>

/// Settings of the test driver "sample_camera".
struct SampleConfig {
    /// Width and height of the frames, which are monochrome.
    std::uint32_t width = 64;
    /// Time between two frames, in milliseconds.
    std::int32_t period = 5;
    /// Name of the driver function that throws its own name.
    char throwing[28]{};
};
