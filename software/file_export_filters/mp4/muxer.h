#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <cstdint>
#include <functional>

namespace Mp4 {

/// Uses FFmpeg to write an MP4 file with the packets of one encoder. The owner decides where the bytes go.
class Muxer {
public:
    /// Writes bytes to a position in the file. Returns false on failure.
    using Write = std::function<bool(std::int64_t position, const char* bytes, int size)>;

    Muxer(const AVCodecContext& encoder, Write write);
    ~Muxer();
    Muxer(const Muxer&) = delete;
    Muxer& operator=(const Muxer&) = delete;

    AVFormatContext* get() const { return m_context; }
    const AVStream& stream() const { return *m_context->streams[0]; }
    /// Writes everything that is still in memory. Returns the position after it, or a negative error code
    /// from FFmpeg.
    std::int64_t flush();

private:
    /// The bytes are const in FFmpeg 7, but not in FFmpeg 5.
    template <typename Byte>
    static int writeBytes(void* writer, Byte* bytes, int size);
    static std::int64_t seek(void* writer, std::int64_t position, int whence);

    const Write m_write;
    std::int64_t m_position = 0;
    AVFormatContext* m_context = nullptr;
};

} // namespace Mp4
