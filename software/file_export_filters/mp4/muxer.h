#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <functional>

namespace Mp4 {

/// FFmpeg's writer of an MP4 file for one encoder's packets. Whoever has it says where the bytes go.
class Muxer {
public:
    /// Takes so many bytes for that position in the file. False: they can't be written there.
    using Write = std::function<bool(std::int64_t position, const char* bytes, int size)>;

    Muxer(const AVCodecContext& encoder, Write write);
    ~Muxer();
    Muxer(const Muxer&) = delete;
    Muxer& operator=(const Muxer&) = delete;

    AVFormatContext* get() const { return m_context; }
    const AVStream& stream() const { return *m_context->streams[0]; }
    /// Hands over what still waits in memory. The position behind it, or the libraries' error if negative.
    std::int64_t flush();

private:
    /// FFmpeg 5 has them changeable, 7 constant.
    template <typename Byte>
    static int writeBytes(void* writer, Byte* bytes, int size);
    static std::int64_t seek(void* writer, std::int64_t position, int whence);

    const Write m_write;
    std::int64_t m_position = 0;
    AVFormatContext* m_context = nullptr;
};

} // namespace Mp4
