#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace VirtualCamera {

/// A camera's settings, as stored by the host: little-endian, with a fixed layout.
struct CameraConfig {
    char16_t path[260];
    /// Index of the pixel format; see `pixelFormatName`.
    std::int32_t pixelFormat;
    std::int32_t useFileRate;
    /// Pictures per second if `useFileRate` is 0.
    std::int32_t frameRate;
    // The pixel layout for `RgbOfAnyLayout` and `GrayOfAnyDepth`.
    std::int32_t bytesPerPixel;
    std::int32_t redBits, greenBits, blueBits;
    std::int32_t redStart, greenStart, blueStart;
    std::int32_t grayBits;

    std::string clip() const;
    /// Returns false and keeps the previous path if `path` is too long.
    bool setClip(const std::string& path);
};
static_assert(sizeof(CameraConfig) == 564);
static_assert(offsetof(CameraConfig, bytesPerPixel) == 532 && offsetof(CameraConfig, grayBits) == 560);

// The settings for new cameras are stored in a file that all virtual cameras share.

CameraConfig defaultConfig(const std::string& programFolder);
/// Corrects the path of the program's test clip if the program's folder was moved. The paths of other clips
/// stay as they are, because a missing clip may be on a drive that is only disconnected.
void findOwnClip(CameraConfig& config, const std::string& programFolder);
void saveDefaults(const CameraConfig& config);
/// Returns the folder where the user starts browsing for a clip.
std::string clipFolder();
void saveClipFolder(const std::string& folder);

} // namespace VirtualCamera
