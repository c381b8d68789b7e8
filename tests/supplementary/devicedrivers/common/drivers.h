#pragma once

#include "application/engine/hosting/streaming_device.h"

#include <array>
#include <ostream>
#include <string>
#include <vector>

/// A stored camera, as its driver receives it.
struct StoredCamera {
    QString model;
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
};

/// A driver, with the cameras and functions that the tests of all drivers need.
struct TestedDriver {
    const char* module;
    /// Returns a camera that delivers at least ten frames per second. Each number stands for another camera.
    StoredCamera (*camera)(int number);
    /// Returns a camera that sends nothing for minutes.
    StoredCamera (*idleCamera)();
    /// Changes the format in the way the user does. Main thread only.
    void (*changeFormat)(StreamingDevice& device);
    /// Returns why the driver can't be tested on this computer, or an empty string if it can.
    std::string (*obstacle)() = [] { return std::string(); };
};

inline void PrintTo(const TestedDriver& driver, std::ostream* stream) {
    *stream << driver.module;
}

/// All drivers. A test checks that none is missing.
extern const std::vector<TestedDriver> testedDrivers;
