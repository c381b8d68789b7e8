#pragma once

#include "common/ffmpeg/pixel_converter.h"
#include "supplementary/devicedrivers/dshowcam/pixel_type.h"

namespace DirectShow {

/// Writes pictures as a camera's frames. For one thread at a time.
class PictureConverter {
public:
    explicit PictureConverter(const FrameFormat& format)
        : m_format(format), m_converter(format.type->pixels) {}

    /// Of a picture as large as the frame, into rows that are `bytesPerLine` bytes apart. False when there
    /// is no way.
    bool convert(const AVFrame& picture, bool flips, std::uint8_t* frame, std::size_t bytesPerLine);

private:
    const FrameFormat m_format;
    Common::PixelConverter m_converter;
};

/// Whether at least 80 % of the bytes in the frame's middle are zero.
bool isMostlyZero(const std::uint8_t* frame, const FrameFormat& format);

} // namespace DirectShow
