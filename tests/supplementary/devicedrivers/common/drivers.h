#pragma once

#include "application/engine/hosting/streaming_device.h"

#include <array>
#include <ostream>
#include <string>
#include <vector>

/// A stored camera, as its driver is told of it.
struct StoredCamera {
    QString model;
    std::array<std::uint8_t, StreamingDeviceInfo::configSize> config{};
};

/// What the tests of all drivers must know of one.
struct TestedDriver {
    const char* module;
    /// One that delivers at least ten frames a second. Different numbers are different cameras.
    StoredCamera (*camera)(int number);
    /// One that sends nothing for minutes.
    StoredCamera (*idleCamera)();
    /// As the user does it, in the main thread.
    void (*changeFormat)(StreamingDevice& device);
    /// Why this machine can't test it; empty: it can.
    std::string (*obstacle)() = [] { return std::string(); };
};

inline void PrintTo(const TestedDriver& driver, std::ostream* stream) {
    *stream << driver.module;
}

/// Every driver has a line in it.
extern const std::vector<TestedDriver> testedDrivers;
