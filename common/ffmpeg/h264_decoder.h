#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstddef>
#include <cstdint>

namespace Common {

/// Decodes H.264 without delay: each access unit immediately returns its picture, unless the stream doesn't
/// send the pictures in the order in which they are shown.
class H264Decoder {
public:
    /// `threads` is 0 to use as many threads as there are processors. `codec` is FFmpeg's name for the
    /// decoder.
    explicit H264Decoder(int threads, const char* codec = "h264");

    /// Decodes an access unit. Returns the next picture to be shown, or null if it isn't available yet. The
    /// picture is valid until the next call. The unit of a key frame begins with its parameter sets, which
    /// may be different from the previous ones. `time` is returned as the `pts` of the picture in this unit.
    const AVFrame* decode(const std::uint8_t* unit, std::size_t length, std::int64_t time = AV_NOPTS_VALUE);

    /// The decoder's size and pixel format are those of the stream, even if no picture is available yet.
    const AVCodecContext& codec() const { return *m_codec; }
    /// Returns how many more units are needed before a picture is available. This is 0 unless the stream
    /// sends the pictures in another order than they are shown in.
    int delay() const { return m_codec->has_b_frames; }
    /// Returns the next picture that is still in the decoder, or null, without needing more units. After
    /// this, call `reset` before decoding again.
    const AVFrame* finish();

    /// Discards all pictures. Afterwards, there are no pictures until the next key frame.
    void reset();

private:
    AvPointer<AVCodecContext> m_codec;
    AvPointer<AVPacket> m_unit;
    AvPointer<AVFrame> m_picture;
    AvPointer<AVFrame> m_next;
};

} // namespace Common
