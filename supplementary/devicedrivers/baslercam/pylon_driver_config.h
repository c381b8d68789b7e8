#pragma once

#include <cstddef>
#include <cstdint>

/// A camera's settings, as stored by hosts: little-endian and packed, with zero-terminated strings.
#pragma pack(push, 1)
struct PylonDriverConfig {
    enum Logging : std::int32_t { None = 0, Total = 1, Detailed = 2 };

    char cameraName[256] = "";
    char serialNumber[64] = "";
    /// How long to wait for a frame, in milliseconds.
    std::int32_t timeout = 5000;
    std::int32_t discardsPartialFrames = 1;
    Logging logging = None;
};
#pragma pack(pop)

static_assert(sizeof(PylonDriverConfig) == 332);
static_assert(offsetof(PylonDriverConfig, timeout) == 320);
