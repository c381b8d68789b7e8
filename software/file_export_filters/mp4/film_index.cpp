#include "software/file_export_filters/mp4/film_index.h"

#include <cerrno>

namespace Mp4 {

AVFormatContext* newFilm(const AVCodecContext& encoder) {
    AVFormatContext* film = nullptr;
    if (avformat_alloc_output_context2(&film, nullptr, "mp4", nullptr) < 0)
        throw std::bad_alloc();
    AVStream* const stream = Common::avAllocated(avformat_new_stream(film, nullptr));
    stream->time_base = encoder.time_base;
    stream->avg_frame_rate = encoder.framerate;
    if (avcodec_parameters_from_context(stream->codecpar, &encoder) < 0)
        throw std::bad_alloc();
    if (encoder.codec_id == AV_CODEC_ID_HEVC)
        stream->codecpar->codec_tag = MKTAG('h', 'v', 'c', '1'); // some players refuse FFmpeg's own choice
    return film;
}

FilmIndex::FilmIndex(const AVCodecContext& encoder) : m_film(newFilm(encoder)) {
    constexpr int bufferSize = 1 << 16;
    auto* const buffer = static_cast<std::uint8_t*>(Common::avAllocated(av_malloc(bufferSize)));
    m_film->pb = Common::avAllocated(
        avio_alloc_context(buffer, bufferSize, AVIO_FLAG_WRITE, this, nullptr, writeBytes, seek));
    if (avformat_write_header(m_film, nullptr) < 0)
        throw std::bad_alloc(); // the file itself has taken the same
}

FilmIndex::~FilmIndex() {
    av_freep(&m_film->pb->buffer);
    avio_context_free(&m_film->pb);
    avformat_free_context(m_film);
}

void FilmIndex::goTo(std::int64_t position) {
    avio_flush(m_film->pb);
    avio_seek(m_film->pb, position, SEEK_SET);
}

std::int64_t FilmIndex::write(QIODevice& file, std::int64_t position) {
    goTo(position);
    m_begin = position;
    m_file = &file;
    const int error = av_write_trailer(m_film);
    avio_flush(m_film->pb);
    m_file = nullptr;
    return error < 0 ? error : m_film->pb->error < 0 ? m_film->pb->error : avio_tell(m_film->pb);
}

template <typename Byte>
int FilmIndex::writeBytes(void* index, Byte* bytes, int size) {
    FilmIndex& self = *static_cast<FilmIndex*>(index);
    const std::int64_t position = self.m_position;
    self.m_position += size;
    if (!self.m_file || position < self.m_begin)
        return size;
    const bool isWritten =
        self.m_file->seek(position) && self.m_file->write(reinterpret_cast<const char*>(bytes), size) == size;
    return isWritten ? size : AVERROR(errno ? errno : EIO);
}

std::int64_t FilmIndex::seek(void* index, std::int64_t position, int whence) {
    return whence == SEEK_SET ? static_cast<FilmIndex*>(index)->m_position = position : AVERROR(ENOSYS);
}

} // namespace Mp4
