/*
 * Muxes one encoder's stream to MP4 and hands the bytes to a callback. FFmpeg collects output in a
 * buffer; when that fills or flush() runs, writeBytes() passes it on with the position it belongs
 * to, which seek() can move back or forward.
 */
#include "software/file_export_filters/mp4/film_writer.h"

#include <cerrno>
#include <utility>

namespace Mp4 {

FilmWriter::FilmWriter(const AVCodecContext& encoder, Write write) : m_write(std::move(write)) {
    if (avformat_alloc_output_context2(&m_film, nullptr, "mp4", nullptr) < 0)
        throw std::bad_alloc();
    AVStream* const stream = Common::avAllocated(avformat_new_stream(m_film, nullptr));
    stream->time_base = encoder.time_base;
    stream->avg_frame_rate = encoder.framerate;
    if (avcodec_parameters_from_context(stream->codecpar, &encoder) < 0)
        throw std::bad_alloc();
    if (encoder.codec_id == AV_CODEC_ID_HEVC)
        stream->codecpar->codec_tag = MKTAG('h', 'v', 'c', '1'); // some players refuse FFmpeg's own choice
    constexpr int bufferSize = 1 << 16;
    auto* const buffer = static_cast<std::uint8_t*>(Common::avAllocated(av_malloc(bufferSize)));
    m_film->pb = Common::avAllocated(
        avio_alloc_context(buffer, bufferSize, AVIO_FLAG_WRITE, this, nullptr, writeBytes, seek));
}

FilmWriter::~FilmWriter() {
    // FFmpeg may have replaced the buffer, so the one the context holds now is freed.
    // avio_context_free() leaves it alone, and after that call it could no longer be reached.
    av_freep(&m_film->pb->buffer);
    avio_context_free(&m_film->pb);
    avformat_free_context(m_film);
}

std::int64_t FilmWriter::flush() {
    avio_flush(m_film->pb);
    return m_film->pb->error < 0 ? m_film->pb->error : avio_tell(m_film->pb);
}

template <typename Byte>
int FilmWriter::writeBytes(void* writer, Byte* bytes, int size) {
    FilmWriter& self = *static_cast<FilmWriter*>(writer);
    const std::int64_t position = self.m_position;
    self.m_position += size;
    const bool isWritten = self.m_write(position, reinterpret_cast<const char*>(bytes), size);
    // A failed callback that leaves errno at 0 still has to yield a negative code, hence EIO.
    return isWritten ? size : AVERROR(errno ? errno : EIO);
}

std::int64_t FilmWriter::seek(void* writer, std::int64_t position, int whence) {
    return whence == SEEK_SET ? static_cast<FilmWriter*>(writer)->m_position = position : AVERROR(ENOSYS);
}

} // namespace Mp4
