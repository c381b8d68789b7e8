#pragma once

#include "interfaces/compression_filter.h"

#include <string>
#include <vector>

/// What the test codec "fake_codec" does. It stores runs of equal 32-bit words, so that the
/// images of the fake cameras become small, and refuses images that don't shrink.
struct FakeCodec {
    // The script
    bool opens = true;
    /// Answers 1 without storing anything, as for an empty frame of a compressed camera.
    bool storesNothing = false;
    bool throwsAtClose = false;
    /// So do its dialog and the call that tells it a format.
    bool throws = false;

    // What happened
    std::vector<std::string> calls;
    DeviceDriver::HostHandle host = 0;
    DeviceDriver::HostCallback callback = nullptr;
    /// The last format that one of its filters was told.
    StreamingDeviceInfo info{};
    /// The first byte of the configuration.
    std::uint8_t config = 0;
};

/// Exported under the name `fakeCodec`.
using GetFakeCodec = FakeCodec& (*)();
