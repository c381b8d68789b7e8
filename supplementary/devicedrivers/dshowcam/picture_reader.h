#pragma once

#include "common/ffmpeg/av_pointer.h"
#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <linux/videodev2.h>

namespace DirectShow {

/// Converts the data sent by a device to a picture for FFmpeg. Must not be used by several threads at the
/// same time.
class PictureReader {
public:
    /// Pictures that are larger than `format` are cropped.
    PictureReader(const v4l2_pix_format& source, const FrameFormat& format);

    bool isCompressed() const { return m_pixels.isCompressed(); }
    /// Returns null if the picture is damaged. The result is valid until the next call, and only as long as
    /// `bytes`.
    const AVFrame* read(const std::uint8_t* bytes, std::size_t size);

private:
    void openDecoder();
    bool decode(const std::uint8_t* bytes, std::size_t size);
    bool refer(const std::uint8_t* bytes, std::size_t size);
    /// Scales the picture up to the announced size, because some devices send smaller ones.
    bool enlarge();

    v4l2_pix_format m_source;
    SourcePixels m_pixels;
    FrameFormat m_format;
    Common::AvPointer<AVCodecContext> m_decoder;
    /// True if pictures are sent as two fields, one after the other.
    bool m_hasFields = false;
    Common::AvPointer<AVPacket> m_packet;
    /// Refers to the device's data, or contains the decoded picture.
    Common::AvPointer<AVFrame> m_picture;
    Common::AvPointer<SwsContext> m_scaler;
};

} // namespace DirectShow
