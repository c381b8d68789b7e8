#pragma once

#include "common/data/frame.h"
#include "common/data/video_format.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

/// The same work on a 1920 x 1080 frame, done by us and by OpenCV. Each side returns only
/// when its result is complete; what it needs beforehand is made once, outside.
struct Comparison {
    std::string operation;
    std::string yardstick;
    /// The most that our time may be of OpenCV's on one thread.
    double limit;
    std::function<void()> ours;
    std::function<void()> theirs;
};

inline constexpr std::uint32_t width = 1920;
inline constexpr std::uint32_t height = 1080;

/// A frame of noise with packed rows, its samples within the depth.
Common::FrameHandle noiseFrame(Common::VideoFormat format, std::uint32_t bitDepth, std::uint32_t stride);

/// Measures all of them in the same run, on 1 and on 8 threads, and prints the ratios.
void compare(const std::vector<Comparison>& comparisons);
