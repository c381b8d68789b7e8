#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstddef>
#include <cstdint>

namespace Common {

/// Decodes H.264 as it comes: an access unit in, its picture out at once, unless the stream
/// sends its pictures in another order than they are shown in.
class H264Decoder {
public:
    /// 0 threads: as many as there are processors. `codec` is the name of FFmpeg's decoder.
    explicit H264Decoder(int threads, const char* codec = "h264");

    /// The picture that is due, or null; it holds until the next call. Parameter sets lie in
    /// front of a key frame, and may change there. `time` comes back as the `pts` of the
    /// picture that the unit is of.
    const AVFrame* decode(const std::uint8_t* unit, std::size_t length, std::int64_t time = AV_NOPTS_VALUE);

    /// Its size and pixels are those of the stream, while no picture is due, too.
    const AVCodecContext& codec() const { return *m_codec; }
    /// How many further units a picture waits for: 0 unless the stream has another order.
    int delay() const { return m_codec->has_b_frames; }
    /// Without further units: the next of the pictures that waited, or null. Afterwards only `reset` leads
    /// on.
    const AVFrame* finish();

    /// Forgets all pictures: the next one is a key frame's.
    void reset();

private:
    AvPointer<AVCodecContext> m_codec;
    AvPointer<AVPacket> m_unit;
    AvPointer<AVFrame> m_picture;
    AvPointer<AVFrame> m_next;
};

} // namespace Common
