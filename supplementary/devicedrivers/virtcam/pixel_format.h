#pragma once

#include "common/data/video_format.h"
#include "interfaces/streaming_device_info.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include <array>
#include <optional>

namespace VirtualCamera {

inline constexpr int maxBytesPerPixel = 24;
/// "24-bit RGB".
inline constexpr int defaultPixelFormat = 2;

/// How a camera's pixels lie in memory, lowest byte first.
struct PixelFormat {
    /// Counted from bit 0 of the pixel.
    struct Channel {
        int bits = 0;
        int start = 0;
        bool operator==(const Channel&) const = default;
    };

    const char* name;
    StreamingDeviceInfo::ColorModel model;
    int bytesPerPixel;
    Channel red, green, blue;
    /// Bits of gray, or what the host calls the depth of a `videoFormat`; else 0.
    int bitDepth = 0;
    /// Where the host can't tell it from the rest.
    std::optional<Common::VideoFormat> videoFormat;

    bool operator==(const PixelFormat&) const = default;
};

/// In the order of `CameraConfig::pixelFormat`.
constexpr int pixelFormatCount = 14;
enum : int { RgbOfAnyLayout = 12, GrayOfAnyDepth = 13 };
const char* pixelFormatName(int index);

/// An unknown index stands for the default.
PixelFormat pixelFormatOf(const CameraConfig& config);
/// Whether the channels lie inside a pixel of a size that we can make, and gray has no more bytes than
/// it needs.
bool isPossible(const PixelFormat& format);

/// The pictures that a camera delivers.
struct FrameFormat {
    PixelFormat pixels;
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    std::uint64_t size() const { return std::uint64_t(pixels.bytesPerPixel) * width * height; }
    void describe(StreamingDeviceInfo& info) const;
    bool operator==(const FrameFormat&) const = default;
};

} // namespace VirtualCamera
