/*
 * Builds the final index by giving a second muxer the same packets and discarding its output until
 * the trailer.
 */
#include "software/file_export_filters/mp4/video_index.h"

namespace Mp4 {

VideoIndex::VideoIndex(const AVCodecContext& encoder)
    : m_muxer(encoder, [this](std::int64_t position, const char* bytes, int size) {
          // The trailer also updates a size near the start, which must not overwrite the file's
          // own head.
          return !m_file || position < m_begin ||
                 (m_file->seek(position) && m_file->write(bytes, size) == size);
      }) {
    if (avformat_write_header(m_muxer.get(), nullptr) < 0)
        throw std::bad_alloc(); // the file itself has accepted the same header
}

void VideoIndex::goTo(std::int64_t position) {
    m_muxer.flush();
    avio_seek(m_muxer.get()->pb, position, SEEK_SET);
}

std::int64_t VideoIndex::write(QIODevice& file, std::int64_t position) {
    // Empties the buffer while `m_file` is still null, so that pictures aren't written again.
    goTo(position);
    m_begin = position;
    m_file = &file;
    const int error = av_write_trailer(m_muxer.get());
    const std::int64_t size = m_muxer.flush();
    m_file = nullptr;
    return error < 0 ? error : size;
}

} // namespace Mp4
