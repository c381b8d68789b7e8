#pragma once

#include "supplementary/devicedrivers/virtcam/avi_source.h"
#include "supplementary/devicedrivers/virtcam/pixel_format.h"

#include <array>
#include <cstdint>

namespace VirtualCamera {

/// Writes a file's pictures as a camera of one frame format delivers them.
class PictureWriter {
public:
    explicit PictureWriter(const FrameFormat& format);

    /// What lies outside the picture, or between the channels of 32-bit pixels, stays as it was.
    void write(const AviSource::Picture& picture, std::uint8_t* frame) const;

    /// The bits of a whole pixel, lowest first.
    using PixelBits = std::array<std::uint64_t, maxBytesPerPixel / 8>;
    /// What each value of an 8-bit channel adds to the pixel.
    using ChannelBits = std::array<PixelBits, 256>;
    struct Channels {
        ChannelBits blue, green, red, gray;
    };

private:
    void writeRow(const std::uint8_t* pixels, int width, int y, std::uint8_t* row) const;

    const FrameFormat m_format;
    Channels m_channels;
};

} // namespace VirtualCamera
