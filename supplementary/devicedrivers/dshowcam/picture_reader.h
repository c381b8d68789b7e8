#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <linux/videodev2.h>

namespace DirectShow {

/// Makes of the bytes that a device sends a picture for FFmpeg. For one thread at a time.
class PictureReader {
public:
    /// What pictures have beyond the size of `format` is cut off.
    PictureReader(const v4l2_pix_format& source, const FrameFormat& format);

    bool isCompressed() const { return m_pixels.isCompressed(); }
    /// Null for a damaged picture. It holds until the next call, and while the bytes do.
    const AVFrame* read(const std::uint8_t* bytes, std::size_t size);

private:
    void openDecoder();
    bool decode(const std::uint8_t* bytes, std::size_t size);
    bool refer(const std::uint8_t* bytes, std::size_t size);
    /// Some devices compress smaller pictures than they have announced.
    bool enlarge();

    v4l2_pix_format m_source;
    SourcePixels m_pixels;
    FrameFormat m_format;
    Common::AvPointer<AVCodecContext> m_decoder;
    /// The pictures come as two fields, one behind the other.
    bool m_hasFields = false;
    Common::AvPointer<AVPacket> m_packet;
    /// On the device's own pixels, or decoded.
    Common::AvPointer<AVFrame> m_picture;
    Common::AvPointer<SwsContext> m_scaler;
};

} // namespace DirectShow
