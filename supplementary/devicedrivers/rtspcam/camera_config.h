#pragma once

#include "supplementary/devicedrivers/rtspcam/camera_url.h"

#include <cstddef>
#include <cstdint>

/// A camera's settings, as stored by the host: little-endian, with a fixed layout.
struct [[gnu::packed]] IpCameraConfig {
    std::uint32_t reserved0 = 0;
    /// The camera's address, followed by a colon and the port if the URL contains one.
    char address[32] = {};
    /// How long to wait for a frame, in milliseconds.
    std::int32_t frameTimeout = 2000;
    std::uint32_t reserved40 = 262'144;
    std::int32_t imageBufferSize = 1'700'000;
    std::uint8_t allKeyFrames = 0;
    /// Contains no password, except in settings stored by older programs.
    char url[1024] = {};
    /// In pixels. If 0, the size is derived from `imageBufferSize`.
    std::int32_t width = 0;
    std::int32_t height = 0;
    /// Number of recent frames to keep, so that they can be requested later.
    std::int32_t cachedFrames = 0;

    CameraUrl cameraUrl() const;
    /// Sets the URL and the address. Returns false and changes nothing if one of them is too long.
    bool setUrl(const CameraUrl& url);
};
static_assert(sizeof(IpCameraConfig) == 1085);
static_assert(offsetof(IpCameraConfig, url) == 49 && offsetof(IpCameraConfig, cachedFrames) == 1081);

/// The size of the camera's pictures as described to the host, with three bytes per pixel. Their true size
/// isn't known until they arrive.
struct DeclaredFrameSize {
    std::uint32_t width = 256;
    std::uint32_t height = 256;

    explicit DeclaredFrameSize(const IpCameraConfig& config);
    /// Returns the size of the described frames. Records must be smaller than this.
    std::uint64_t bytes() const { return std::uint64_t(width) * height * 3; }
    bool operator==(const DeclaredFrameSize&) const = default;
};
