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
    /// Throws the reason if the file can't be created.
    VideoFile(const QString& path, const AVCodecContext& encoder);

    /// If pictures are shown when they were taken, must be called for each picture before the encoder gets
    /// it.
    void addPicture(Common::Timestamp taken) { m_times.add(taken); }
    /// Writes the encoder's next packet. Returns a negative error code if the libraries report an error.
    /// Throws if the drive is full.
    int write(AVPacket& packet, bool isEncoderAtItsEnd);
    /// Completes the file with everything written so far, even after errors. Removes the file if it has no
    /// pictures. Returns an empty string, or the reason for a failure.
    std::string complete();

private:
    std::int64_t begin(const AVCodecContext& encoder);
    bool writeBytes(std::int64_t position, const char* bytes, int size);
    int endPiece();
    bool hidePieces();

    QFile m_onDrive;
    std::int64_t m_end = 0;       ///< end of the complete pieces
    std::uint32_t m_partSize = 0; ///< size of the part that begins there
    Muxer m_pieces;
    const std::int64_t m_begin;     ///< start of the pieces
    const std::uint32_t m_headSize; ///< size of the first part of the file ("ftyp")
    std::optional<PeriodicSync> m_sync;
    const AVRational m_timeBase;
    VideoIndex m_index;
    PresentationTimes m_times; ///< empty if the pictures have a constant rate
    std::uint64_t m_packets = 0;

    // The next piece, which is still in memory.
    std::vector<Common::AvPointer<AVPacket>> m_piece;
    std::uint64_t m_pieceSize = 0;
    std::chrono::steady_clock::time_point m_pieceBegin = std::chrono::steady_clock::now();
};

} // namespace Mp4
