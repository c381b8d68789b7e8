#pragma once

#include "common/data/video_format.h"
#include "interfaces/streaming_device_info.h"

#include <array>
#include <cstdint>

extern "C" {
#include <libavutil/pixfmt.h>
}

namespace DirectShow {

/// How the pixels of a camera's frames are stored in memory.
struct PixelType {
    const char* name;
    AVPixelFormat pixels;
    StreamingDeviceInfo::ColorModel model;
    std::uint32_t bytesPerPixel;
    std::uint32_t bitDepth;
    // For red, green and blue
    std::array<std::uint32_t, 3> bits;
    std::array<std::uint32_t, 3> shifts;
    Common::VideoFormat videoFormat;
    /// False if only older hosts support this type.
    bool isUsual;

    /// Returns true for gray pixels with more than 8 bits. They are copied from the device, never converted.
    bool isDeepGray() const { return bitDepth > 8; }
};

/// `DirectShowConfig::pixelType` is an index into this array.
extern const std::array<PixelType, 10> pixelTypes;
/// Returns the first type if the index is invalid.
const PixelType& pixelTypeAt(std::int32_t index);

/// The format of the frames that a camera delivers.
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
