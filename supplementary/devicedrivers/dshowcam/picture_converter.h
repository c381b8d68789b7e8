#pragma once

#include "common/ffmpeg/pixel_converter.h"
#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <linux/videodev2.h>

namespace DirectShow {

/// Writes the pictures of a device as a camera's frames. For one thread at a time.
class PictureConverter {
public:
    PictureConverter(const v4l2_pix_format& source, const FrameFormat& format);

    /// Into rows that are `rowDistance` bytes apart. False for a damaged picture, of which parts may have
    /// been written.
    bool convert(const std::uint8_t* picture, std::size_t size, bool flips, std::uint8_t* frame,
                 std::size_t rowDistance);

private:
    bool decode(const std::uint8_t* picture, std::size_t size);
    bool refer(const std::uint8_t* picture, std::size_t size);

    const v4l2_pix_format m_source;
    const SourcePixels& m_pixels;
    const FrameFormat m_format;
    Common::AvPointer<AVCodecContext> m_decoder;
    const Common::AvPointer<AVPacket> m_packet;
    /// The picture as the device sent it, or decoded.
    const Common::AvPointer<AVFrame> m_picture;
    Common::PixelConverter m_converter;
};

/// Whether at least 80 % of the bytes in the frame's middle are zero.
bool isMostlyZero(const std::uint8_t* frame, const FrameFormat& format);

} // namespace DirectShow
