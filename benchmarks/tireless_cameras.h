#pragma once

#include "common/data/frame.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <vector>

/// What the driver "tireless_camera" hands over: whole frames, the same few images again and again.
/// The benchmark writes it while no camera runs.
struct TirelessCameras {
    Common::DataTypeHandle dataType;
    std::vector<Common::BufferHandle> images;
    /// For each camera; then it waits.
    std::uint64_t frames = 0;
    /// Between two of them; 0: as fast as it is asked.
    std::chrono::microseconds interval{};

    /// The cameras that have delivered all.
    std::atomic<int> finished = 0;
};

/// One for the benchmark and the module.
__attribute__((visibility("default"))) inline TirelessCameras tirelessCameras;
