#pragma once

#include "supplementary/devicedrivers/rtspcam/camera_url.h"

#include <cstddef>
#include <cstdint>

/// A camera's settings as the host stores them: little-endian, of fixed layout.
struct [[gnu::packed]] IpCameraConfig {
    std::uint32_t reserved0 = 0;
    /// The host, with a colon and the port where the URL has one.
    char address[32] = {};
    /// In milliseconds.
    std::int32_t frameTimeout = 2000;
    std::uint32_t reserved40 = 262'144;
    std::int32_t imageBufferSize = 1'700'000;
    std::uint8_t allKeyFrames = 0;
    /// Without the password, but for settings of older programs.
    char url[1024] = {};
    /// In pixels; 0: as the image buffer's size asks for.
    std::int32_t width = 0;
    std::int32_t height = 0;
    /// How many frames are kept for whoever asks for them later.
    std::int32_t cachedFrames = 0;

    CameraUrl cameraUrl() const;
    /// Also the address. False, changing nothing, when one of them is too long.
    bool setUrl(const CameraUrl& url);
};
static_assert(sizeof(IpCameraConfig) == 1085);
static_assert(offsetof(IpCameraConfig, url) == 49 && offsetof(IpCameraConfig, cachedFrames) == 1081);

/// What the host must believe the camera's pictures to be, of three bytes a pixel: their true size is
/// known when they come.
struct DeclaredFrameSize {
    std::uint32_t width = 256;
    std::uint32_t height = 256;

    explicit DeclaredFrameSize(const IpCameraConfig& config);
    /// A record fits in there.
    std::uint64_t bytes() const { return std::uint64_t(width) * height * 3; }
    bool operator==(const DeclaredFrameSize&) const = default;
};
