#pragma once

#include "software/file_export_filters/mp4/muxer.h"

#include <QIODevice>

#include <cstdint>

namespace Mp4 {

/// Creates the index of a plain MP4 file whose packets are written by other code. For this, it lets FFmpeg
/// write such a file, but discards the packets.
class VideoIndex {
public:
    explicit VideoIndex(const AVCodecContext& encoder);

    /// Sets the position of the next packets in the file.
    void goTo(std::int64_t position);
    int add(AVPacket& packet) { return av_write_frame(m_muxer.get(), &packet); }
    /// Writes the index to `position`, where the packets end. Returns the size of the file, or a negative
    /// error code from the libraries.
    std::int64_t write(QIODevice& file, std::int64_t position);

private:
    std::int64_t m_begin = 0;
    QIODevice* m_file = nullptr; ///< receives everything from `m_begin` on
    Muxer m_muxer;
};

} // namespace Mp4
