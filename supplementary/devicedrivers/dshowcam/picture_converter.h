#pragma once

#include "common/ffmpeg/pixel_converter.h"
#include "supplementary/devicedrivers/dshowcam/pixel_type.h"

namespace DirectShow {

/// Converts pictures to a camera's frames. Must not be used by several threads at the same time.
class PictureConverter {
public:
    explicit PictureConverter(const FrameFormat& format)
        : m_format(format), m_converter(format.type->pixels) {}

    /// Converts a picture that has the size of the frame. The frame's rows are `bytesPerLine` bytes apart.
    /// Returns false if the format can't be converted.
    bool convert(const AVFrame& picture, bool flips, std::uint8_t* frame, std::size_t bytesPerLine);

private:
    const FrameFormat m_format;
    Common::PixelConverter m_converter;
};

/// Returns true if at least 80% of the bytes in the middle of the frame are zero.
bool isMostlyZero(const std::uint8_t* frame, const FrameFormat& format);

} // namespace DirectShow
