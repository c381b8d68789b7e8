#pragma once

#include "software/file_export_filters/mp4/muxer.h"

#include <QIODevice>

#include <cstdint>

namespace Mp4 {

/// The index that makes a plain MP4 file of packets that somebody else writes. It is a writer of such a
/// file, whose content is dropped.
class VideoIndex {
public:
    explicit VideoIndex(const AVCodecContext& encoder);

    /// Where the next packets lie in the file.
    void goTo(std::int64_t position);
    int add(AVPacket& packet) { return av_write_frame(m_muxer.get(), &packet); }
    /// To where the packets end. The file's size, or the libraries' error if negative.
    std::int64_t write(QIODevice& file, std::int64_t position);

private:
    std::int64_t m_begin = 0;
    QIODevice* m_file = nullptr; ///< from `m_begin` on
    Muxer m_muxer;
};

} // namespace Mp4
