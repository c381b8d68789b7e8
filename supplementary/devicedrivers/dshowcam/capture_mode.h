#pragma once

#include "supplementary/devicedrivers/dshowcam/pixel_type.h"
#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace DirectShow {

/// A pixel format in which devices deliver pictures. `code` is the value of `V4L2_PIX_FMT_…`.
struct SourcePixels {
    std::uint32_t code;
    /// `AV_PIX_FMT_NONE` for Motion-JPEG.
    AVPixelFormat pixels;
    bool isGray = false;

    bool isCompressed() const { return pixels == AV_PIX_FMT_NONE; }
};
/// Returns null for formats that can't be converted.
const SourcePixels* sourcePixels(std::uint32_t code);

/// A format, size and rate in which a device can deliver its pictures.
struct CaptureMode {
    const SourcePixels* source = nullptr;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    /// Time between two pictures, in units of 100 ns; 0 if the device doesn't report it.
    std::int64_t interval = 0;
};

std::vector<CaptureMode> captureModes(const VideoNode& node);
/// Returns the mode that is currently set in the device, without its interval.
CaptureMode currentMode(const VideoNode& node);

/// What the user has selected. 0 means that there is no selection.
struct WantedMode {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::int64_t interval = 0;
};
/// Returns the best mode of the wanted size for frames of this type, or null if there is none. Prefers, in
/// this order: color unless the frames are gray, pictures processed by the device over raw sensor data, the
/// wanted rate, and uncompressed pictures.
const CaptureMode* bestMode(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                            const PixelType& type);

/// Returns the pixel type that preserves everything a gray device delivers. Returns nothing for other
/// devices.
std::optional<std::int32_t> grayPixelType(const std::vector<CaptureMode>& modes);
/// Returns a text for the user if there is no mode of the wanted size for this pixel type. It lists the sizes
/// and pixel types that can be selected instead, and is empty if there are none.
std::string otherChoices(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                         const PixelType& type);

} // namespace DirectShow
