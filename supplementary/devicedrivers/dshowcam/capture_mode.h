#pragma once

#include "supplementary/devicedrivers/dshowcam/pixel_type.h"
#include "supplementary/devicedrivers/dshowcam/video_node.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace DirectShow {

/// Pixels in which devices deliver, by the number of `V4L2_PIX_FMT_…`.
struct SourcePixels {
    std::uint32_t code;
    /// None: Motion-JPEG.
    AVPixelFormat pixels;
    bool isGray = false;

    bool isCompressed() const { return pixels == AV_PIX_FMT_NONE; }
};
/// Null for pixels that can't be converted.
const SourcePixels* sourcePixels(std::uint32_t code);

/// One way in which a device delivers its pictures.
struct CaptureMode {
    const SourcePixels* source = nullptr;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    /// Between two pictures, in 100 ns; 0 when the device doesn't tell.
    std::int64_t interval = 0;
};

std::vector<CaptureMode> captureModes(const VideoNode& node);
/// As the device is set now.
CaptureMode currentMode(const VideoNode& node);

/// What a person has chosen; 0 for what the device decides.
struct WantedMode {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::int64_t interval = 0;
};
/// The best one of this size for such frames: in colour if they have any, which the device has made itself,
/// at the wanted rate, and not compressed, in this order. Null when there is none of this size.
const CaptureMode* bestMode(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                            const PixelType& type);

/// The pixel type that keeps all that a gray device delivers; none for others.
std::optional<std::int32_t> grayPixelType(const std::vector<CaptureMode>& modes);
/// For the user, when there is no mode of this size for such frames. Empty when nothing can be chosen.
std::string otherChoices(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                         const PixelType& type);

} // namespace DirectShow
