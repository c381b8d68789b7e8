#pragma once

#include <cstdint>

/// What is recorded: monochrome frames from one camera, or distributed over several cameras.
struct Video {
    std::uint32_t width, height;
    std::uint64_t frames;
    int cameras = 1;

    std::uint64_t size() const { return frames * width * height; }
};
