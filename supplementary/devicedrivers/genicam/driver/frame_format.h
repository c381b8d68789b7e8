#pragma once

#include "interfaces/streaming_device_info.h"
#include "supplementary/devicedrivers/genicam/pixel_formats.h"

/// The size and pixel format of the pictures that a camera sends.
struct FrameFormat {
    GenicamPixelFormat pixels;
    std::uint32_t width;
    std::uint32_t height;

    /// Returns the size of a picture in bytes.
    std::uint64_t size() const;
    /// Packed pixels fill whole bytes only if the width is a multiple of a certain number. Returns this
    /// number if `width` isn't a multiple of it, otherwise 0.
    std::uint32_t missedWidthMultiple() const;
    void describe(StreamingDeviceInfo& info) const;
    bool operator==(const FrameFormat& other) const {
        return pixels.code == other.pixels.code && width == other.width && height == other.height;
    }

private:
    bool isPacked() const { return pixels.packing != Common::PackType::None; }
    std::uint32_t bitsOfPixel() const;
};
