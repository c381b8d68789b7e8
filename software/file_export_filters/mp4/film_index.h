#pragma once

#include "common/ffmpeg/av_pointer.h"

#include <QIODevice>

#include <cstdint>

namespace Mp4 {

/// A file for the encoder's packets, without a place to write it to.
AVFormatContext* newFilm(const AVCodecContext& encoder);

/// The index that makes a plain MP4 file of packets that somebody else writes. It is a writer of such a
/// file, whose content is dropped.
class FilmIndex {
public:
    explicit FilmIndex(const AVCodecContext& encoder);
    ~FilmIndex();

    /// Where the next packets lie in the file.
    void goTo(std::int64_t position);
    int add(AVPacket& packet) { return av_write_frame(m_film, &packet); }
    /// To where the packets end. The file's size, or the libraries' error if negative.
    std::int64_t write(QIODevice& file, std::int64_t position);

private:
    /// FFmpeg 5 has them changeable, 7 constant.
    template <typename Byte>
    static int writeBytes(void* index, Byte* bytes, int size);
    static std::int64_t seek(void* index, std::int64_t position, int whence);

    AVFormatContext* const m_film;
    std::int64_t m_position = 0, m_begin = 0;
    QIODevice* m_file = nullptr; ///< from `m_begin` on
};

} // namespace Mp4
