#pragma once

#include "interfaces/streaming_device_info.h"
#include "supplementary/devicedrivers/genicam/pixel_formats.h"

/// The pictures that a camera delivers.
struct FrameFormat {
    GenicamPixelFormat pixels;
    std::uint32_t width;
    std::uint32_t height;

    /// Bytes of a picture.
    std::uint64_t size() const;
    /// Packed pixels fill whole bytes only in rows of a multiple of so many; 0: this row does.
    std::uint32_t missedWidthMultiple() const;
    void describe(StreamingDeviceInfo& info) const;
    bool operator==(const FrameFormat& other) const {
        return pixels.code == other.pixels.code && width == other.width && height == other.height;
    }

private:
    bool isPacked() const { return pixels.packing != Common::PackType::None; }
    std::uint32_t bitsOfPixel() const;
};
