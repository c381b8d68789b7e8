#pragma once

#include "common/data/frame.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <vector>

/// What the driver "tireless_camera" delivers: complete frames that repeat the same few images. The benchmark
/// changes this only while no camera is running.
struct TirelessCameras {
    Common::DataTypeHandle dataType;
    std::vector<Common::BufferHandle> images;
    /// Number of frames from each camera. After these, the camera waits.
    std::uint64_t frames = 0;
    /// Time between two frames. If this is 0, frames come as fast as they are requested.
    std::chrono::microseconds interval{};

    /// The number of cameras that have delivered all their frames.
    std::atomic<int> finished = 0;
};

/// Shared by the benchmark and the module.
__attribute__((visibility("default"))) inline TirelessCameras tirelessCameras;
