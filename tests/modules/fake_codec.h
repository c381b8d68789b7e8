#pragma once

#include "interfaces/compression_filter.h"

#include <string>
#include <vector>

/// The behavior of the test codec "fake_codec". It compresses runs of equal 32-bit words, so that the images
/// of the fake cameras become small. It rejects images that don't get smaller.
struct FakeCodec {
    // The script
    bool opens = true;
    /// If this is true, returns 1 without storing anything, as for an empty frame of a camera that compresses
    /// its frames.
    bool storesNothing = false;
    bool throwsAtClose = false;
    /// True to throw when its dialog is shown or when a format is set.
    bool throws = false;

    // What happened
    std::vector<std::string> calls;
    DeviceDriver::HostHandle host = 0;
    DeviceDriver::HostCallback callback = nullptr;
    /// The last format that was set for one of its filters.
    StreamingDeviceInfo info{};
    /// The first byte of the configuration.
    std::uint8_t config = 0;
};

/// Exported under the name `fakeCodec`.
using GetFakeCodec = FakeCodec& (*)();
