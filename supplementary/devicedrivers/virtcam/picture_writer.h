#pragma once

#include "supplementary/devicedrivers/virtcam/avi_source.h"
#include "supplementary/devicedrivers/virtcam/pixel_format.h"

#include <array>
#include <cstdint>

namespace VirtualCamera {

/// Converts the pictures of a file to the frame format of a camera.
class PictureWriter {
public:
    explicit PictureWriter(const FrameFormat& format);

    /// Writes `picture` to `frame`. Pixels outside the picture stay unchanged, and so does the unused byte of
    /// 32-bit pixels.
    void write(const AviSource::Picture& picture, std::uint8_t* frame) const;

    /// The bits of one pixel, lowest word first.
    using PixelBits = std::array<std::uint64_t, maxBytesPerPixel / 8>;
    /// The bits of the pixel for each value of an 8-bit channel.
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
