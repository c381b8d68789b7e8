#pragma once

#include "common/data/video_format.h"
#include "interfaces/streaming_device_info.h"

#include <array>
#include <cstdint>

extern "C" {
#include <libavutil/pixfmt.h>
}

namespace DirectShow {

/// How a camera's frames lie in memory.
struct PixelType {
    const char* name;
    AVPixelFormat pixels;
    StreamingDeviceInfo::ColorModel model;
    std::uint32_t bytesPerPixel;
    std::uint32_t bitDepth;
    // Red, green, blue
    std::array<std::uint32_t, 3> bits;
    std::array<std::uint32_t, 3> shifts;
    Common::VideoFormat videoFormat;
    /// Else only older hosts take it.
    bool isUsual;

    /// More than 8 bits of gray, as the device has them.
    bool isDeepGray() const { return bitDepth > 8; }
};

/// In the order of `DirectShowConfig::pixelType`.
extern const std::array<PixelType, 10> pixelTypes;
/// The first one for an index that doesn't exist.
const PixelType& pixelTypeAt(std::int32_t index);

/// The frames that a camera delivers.
struct FrameFormat {
    const PixelType* type = &pixelTypes[0];
    std::uint32_t width = 640;
    std::uint32_t height = 480;

    std::size_t rowSize() const { return std::size_t(type->bytesPerPixel) * width; }
    std::size_t size() const { return rowSize() * height; }
    void describe(StreamingDeviceInfo& info) const;
    bool operator==(const FrameFormat&) const = default;
};

} // namespace DirectShow
