/*
 * Sets up an MP4 context with a single stream that copies the encoder's parameters, and routes its
 * output through custom I/O. m_position is shared by writeBytes(), which advances it by the size
 * of each block, and seek(), which sets it, so the callback is told where each block goes.
 */
#include "software/file_export_filters/mp4/muxer.h"

#include <cerrno>
#include <utility>

namespace Mp4 {

Muxer::Muxer(const AVCodecContext& encoder, Write write) : m_write(std::move(write)) {
    if (avformat_alloc_output_context2(&m_context, nullptr, "mp4", nullptr) < 0)
        throw std::bad_alloc();
    AVStream* const stream = Common::checkAllocated(avformat_new_stream(m_context, nullptr));
    stream->time_base = encoder.time_base;
    stream->avg_frame_rate = encoder.framerate;
    if (avcodec_parameters_from_context(stream->codecpar, &encoder) < 0)
        throw std::bad_alloc();
    if (encoder.codec_id == AV_CODEC_ID_HEVC)
        stream->codecpar->codec_tag = MKTAG('h', 'v', 'c', '1'); // some players reject FFmpeg's default
    constexpr int bufferSize = 1 << 16;
    auto* const buffer = static_cast<std::uint8_t*>(Common::checkAllocated(av_malloc(bufferSize)));
    m_context->pb = Common::checkAllocated(
        avio_alloc_context(buffer, bufferSize, AVIO_FLAG_WRITE, this, nullptr, writeBytes, seek));
}

Muxer::~Muxer() {
    av_freep(&m_context->pb->buffer);
    avio_context_free(&m_context->pb);
    avformat_free_context(m_context);
}

// Looks at the error stored in the I/O context, since a failed write shows up there and not in
// avio_flush(), which returns nothing.
std::int64_t Muxer::flush() {
    avio_flush(m_context->pb);
    return m_context->pb->error < 0 ? m_context->pb->error : avio_tell(m_context->pb);
}

template <typename Byte>
int Muxer::writeBytes(void* writer, Byte* bytes, int size) {
    Muxer& self = *static_cast<Muxer*>(writer);
    const std::int64_t position = self.m_position;
    self.m_position += size;
    const bool isWritten = self.m_write(position, reinterpret_cast<const char*>(bytes), size);
    return isWritten ? size : AVERROR(errno ? errno : EIO);
}

// Only absolute positions are accepted; other requests, such as AVSEEK_SIZE for the file's size,
// get ENOSYS.
std::int64_t Muxer::seek(void* writer, std::int64_t position, int whence) {
    return whence == SEEK_SET ? static_cast<Muxer*>(writer)->m_position = position : AVERROR(ENOSYS);
}

} // namespace Mp4
