#pragma once

#include <cstdint>

/// Settings of the test driver "sample_camera".
struct SampleConfig {
    /// Of square, monochrome frames.
    std::uint32_t width = 64;
    /// Between two frames, in milliseconds.
    std::int32_t period = 5;
    /// Which function of the driver throws its own name.
    char throwing[28]{};
};
