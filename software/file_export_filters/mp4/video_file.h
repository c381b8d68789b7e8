#pragma once

#include "software/file_export_filters/common_qt/periodic_sync.h"
#include "software/file_export_filters/mp4/presentation_times.h"
#include "software/file_export_filters/mp4/video_index.h"

#include <QFile>

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace Mp4 {

/// An MP4 file that can be played even if the program crashes. It is written in pieces, each of which has its
/// own index. In the end, a single index replaces these, because not every player supports pieces. The file
/// is never read back, because that would end the writing on network folders that were opened by the desktop.
class VideoFile {
public:
    /// Raises why the file can't be begun.
    VideoFile(const QString& path, const AVCodecContext& encoder);

    /// Before the encoder gets a picture that is to be shown when it was taken, not after the one before it.
    void addPicture(Common::Timestamp taken) { m_times.add(taken); }
    /// The encoder's next packet. The libraries' error, if negative; raises when the drive is full.
    int write(AVPacket& packet, bool isEncoderAtItsEnd);
    /// After errors too, with all that was written before; without any picture the file goes. The reason
    /// when that fails.
    std::string complete();

private:
    std::int64_t begin(const AVCodecContext& encoder);
    bool writeBytes(std::int64_t position, const char* bytes, int size);
    int endPiece();
    bool hidePieces();

    QFile m_onDrive;
    std::int64_t m_end = 0;       ///< of the pieces that are whole
    std::uint32_t m_partSize = 0; ///< of the part that begins there
    Muxer m_pieces;
    const std::int64_t m_begin;     ///< of the pieces
    const std::uint32_t m_headSize; ///< of the part before them
    std::optional<PeriodicSync> m_sync;
    const AVRational m_timeBase;
    VideoIndex m_index;
    PresentationTimes m_times; ///< empty when the pictures follow each other steadily
    std::uint64_t m_packets = 0;

    // What comes next, still in memory.
    std::vector<Common::AvPointer<AVPacket>> m_piece;
    std::uint64_t m_pieceSize = 0;
    std::chrono::steady_clock::time_point m_pieceBegin = std::chrono::steady_clock::now();
};

} // namespace Mp4
