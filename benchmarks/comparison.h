#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// An operation on a 1920 x 1080 frame, done by our code and by OpenCV. Each side returns only when its
/// result is complete. Everything that a side needs is created only once, before the measurement.
struct Comparison {
    std::string operation;
    std::string yardstick;
    /// Maximum ratio of our time to that of OpenCV, on one thread.
    double limit;
    std::function<void()> ours;
    std::function<void()> theirs;
};

inline constexpr std::uint32_t width = 1920;
inline constexpr std::uint32_t height = 1080;

/// Returns a frame of noise. The samples don't exceed the depth.
Common::FrameHandle noiseFrame(Common::VideoFormat format, std::uint32_t bitDepth, std::uint32_t stride);

/// Measures all operations in the same run, on 1 and on 8 threads, and prints the ratios.
void compare(const std::vector<Comparison>& comparisons);
