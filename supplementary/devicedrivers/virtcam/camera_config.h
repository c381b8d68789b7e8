#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace VirtualCamera {

/// A camera's settings as the host stores them: little-endian, of fixed layout.
struct CameraConfig {
    char16_t path[260];
    /// Index into `pixelFormatNames`.
    std::int32_t pixelFormat;
    std::int32_t useFileRate;
    /// Pictures a second.
    std::int32_t frameRate;
    // The layout of the two formats that have none of their own.
    std::int32_t bytesPerPixel;
    std::int32_t redBits, greenBits, blueBits;
    std::int32_t redStart, greenStart, blueStart;
    std::int32_t grayBits;

    std::string clip() const;
    /// False, leaving the old one, for a path that is too long.
    bool setClip(const std::string& path);
};
static_assert(sizeof(CameraConfig) == 564);
static_assert(offsetof(CameraConfig, bytesPerPixel) == 532 && offsetof(CameraConfig, grayBits) == 560);

// What new cameras start with lies in a file that all cameras share.

CameraConfig defaultConfig(const std::string& programFolder);
/// The program's own film moves with its folder. Any other one may be on a drive that comes back.
void findOwnClip(CameraConfig& config, const std::string& programFolder);
void saveDefaults(const CameraConfig& config);
/// Where the search for a clip begins.
std::string clipFolder();
void saveClipFolder(const std::string& folder);

} // namespace VirtualCamera
