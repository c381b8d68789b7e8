/*
 * Lets a muxer follow the film and build its index while the callback drops its output; only what
 * write() produces at or beyond its position reaches the device.
 */
#include "software/file_export_filters/mp4/film_index.h"

namespace Mp4 {

FilmIndex::FilmIndex(const AVCodecContext& encoder)
    : m_film(encoder, [this](std::int64_t position, const char* bytes, int size) {
          return !m_file || position < m_begin ||
                 (m_file->seek(position) && m_file->write(bytes, size) == size);
      }) {
    if (avformat_write_header(m_film.get(), nullptr) < 0)
        throw std::bad_alloc(); // the file itself has taken the same
}

void FilmIndex::goTo(std::int64_t position) {
    m_film.flush();
    avio_seek(m_film.get()->pb, position, SEEK_SET);
}

std::int64_t FilmIndex::write(QIODevice& file, std::int64_t position) {
    goTo(position);
    m_begin = position;
    m_file = &file;
    const int error = av_write_trailer(m_film.get());
    // Must run before m_file is cleared, because the end of the trailer may still sit in the
    // buffer and would be dropped.
    const std::int64_t size = m_film.flush();
    m_file = nullptr;
    return error < 0 ? error : size;
}

} // namespace Mp4
