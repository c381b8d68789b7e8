#pragma once

#include "common/data/video_format.h"
#include "interfaces/streaming_device_info.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"

#include <array>
#include <optional>

namespace VirtualCamera {

inline constexpr int maxBytesPerPixel = 24;
/// The index of "24-bit RGB".
inline constexpr int defaultPixelFormat = 2;

/// The layout of a camera's pixels in memory, lowest byte first.
struct PixelFormat {
    /// The bits of one color. `start` is counted from bit 0 of the pixel.
    struct Channel {
        int bits = 0;
        int start = 0;
        bool operator==(const Channel&) const = default;
    };

    const char* name;
    StreamingDeviceInfo::ColorModel model;
    int bytesPerPixel;
    Channel red, green, blue;
    /// Number of bits of a gray pixel, or the bit depth that the host expects for `videoFormat`; otherwise 0.
    int bitDepth = 0;
    /// Only set if the host can't derive the format from the other members.
    std::optional<Common::VideoFormat> videoFormat;

    bool operator==(const PixelFormat&) const = default;
};

/// Pixel formats have the numbers of `CameraConfig::pixelFormat`.
constexpr int pixelFormatCount = 14;
enum : int { RgbOfAnyLayout = 12, GrayOfAnyDepth = 13 };
const char* pixelFormatName(int index);

/// Returns the default format if the index is unknown.
PixelFormat pixelFormatOf(const CameraConfig& config);
/// Returns true if the size of the pixels is supported, the channels fit into a pixel, and gray pixels have
/// no more bytes than necessary.
bool isPossible(const PixelFormat& format);

/// The format of the frames that a camera delivers.
struct FrameFormat {
    PixelFormat pixels;
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    std::uint64_t size() const { return std::uint64_t(pixels.bytesPerPixel) * width * height; }
    void describe(StreamingDeviceInfo& info) const;
    bool operator==(const FrameFormat&) const = default;
};

} // namespace VirtualCamera
