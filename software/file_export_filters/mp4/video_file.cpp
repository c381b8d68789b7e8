/*
 * Writes the encoder's packets in pieces and finally adds one index for all of them. Each packet
 * goes to the muxer `m_pieces`, and once its piece has been written, also to `m_index`, which
 * notes where its data lies. `m_end` only advances after a complete piece, so whatever follows it
 * can be overwritten. `complete` writes the index there, and then turns the pieces' own indices
 * into unused data.
 */
#include "software/file_export_filters/mp4/video_file.h"

#include "common/system/file.h"
#include "common/system/raise.h"
#include "software/file_export_filters/mp4/space_for_index.h"
#include "software/file_export_filters/mp4/video_encoder.h"

#include <QtEndian>

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

using Common::raiseUnlogged;
using Common::text;

namespace Mp4 {

namespace {

/// Each part of an MP4 file begins with its size and its name.
constexpr std::int64_t partHead = 8;

} // namespace

// The order of the members matters: `begin` writes through `m_pieces` to `writeBytes`, which uses
// `m_end` and `m_partSize`. After that, `m_partSize` is the size of the first part, and the stream
// has its final time base for `m_times`.
VideoFile::VideoFile(const QString& path, const AVCodecContext& encoder)
    : m_onDrive(path),
      m_pieces(encoder, [this](auto... bytes) { return writeBytes(bytes...); }),
      m_begin(begin(encoder)),
      m_headSize(m_partSize),
      m_timeBase(encoder.time_base),
      m_index(encoder),
      m_times(m_pieces.stream().time_base.den, av_q2d(encoder.framerate)) {
    m_end = m_begin;
    m_sync.emplace(m_onDrive.handle());
}

std::int64_t VideoFile::begin(const AVCodecContext& encoder) {
    if (!m_onDrive.open(QIODevice::WriteOnly | QIODevice::Truncate | QIODevice::Unbuffered)) {
        const int error = AVERROR(errno);
        raiseUnlogged(text("Unable to open file \"", m_onDrive.fileName().toStdString(), "\" for export (",
                           error, "). ", errorText(error)));
    }
    AVDictionary* options = nullptr;
    av_dict_set(&options, "movflags", "frag_custom+empty_moov", 0);
    const int headerResult = avformat_write_header(m_pieces.get(), &options);
    av_dict_free(&options);
    const std::int64_t position = m_pieces.flush();
    const int error = int(std::min<std::int64_t>(headerResult, position));
    if (error >= 0)
        return position;
    m_onDrive.remove();
    if (encoder.codec_id == AV_CODEC_ID_RAWVIDEO)
        raiseUnlogged(
            "Exporting uncompressed video to MPEG-4 is not supported. Choose another video format.");
    if (error == AVERROR(EACCES)) // some network drives only report this now
        raiseUnlogged(
            "Failed to write headers. Please try running your application again as an administrator.");
    raiseUnlogged(text("Unable to write headers to file. ", errorText(error)));
}

bool VideoFile::writeBytes(std::int64_t position, const char* bytes, int size) {
    // A piece begins with its index. `endPiece` needs the size of that index to find the pictures
    // behind it.
    if (position == m_end && size >= int(sizeof m_partSize))
        m_partSize = qFromBigEndian<std::uint32_t>(bytes);
    return m_onDrive.seek(position) && m_onDrive.write(bytes, size) == size;
}

int VideoFile::write(AVPacket& packet, bool isEncoderAtItsEnd) {
    constexpr std::chrono::seconds maxPieceDuration(1);
    constexpr std::uint64_t maxPieceSize = 1 << 20;
    if (const std::string error = m_sync->error(); !error.empty())
        raiseUnlogged(error);
    m_pieceSize += std::uint64_t(packet.size);
    // Checked before the packet is written, so that `complete` still finds room for the index.
    checkSpaceForIndex(m_onDrive.handle(), std::uint64_t(m_end), m_pieceSize, ++m_packets);
    if (!m_times.isEmpty()) {
        m_times.setTimes(packet, isEncoderAtItsEnd);
    } else {
        packet.duration = 1; // otherwise, players omit the last picture
        av_packet_rescale_ts(&packet, m_timeBase, m_pieces.stream().time_base);
    }
    const int error = av_write_frame(m_pieces.get(), &packet);
    if (error < 0)
        return error;
    m_piece.emplace_back(Common::checkAllocated(av_packet_clone(&packet)));
    const bool isLong = std::chrono::steady_clock::now() - m_pieceBegin >= maxPieceDuration;
    return isLong || m_pieceSize >= maxPieceSize ? endPiece() : 0;
}

int VideoFile::endPiece() {
    // Taken out first, so that a piece that fails is neither tried again nor added to the index.
    const auto packets = std::exchange(m_piece, {});
    m_pieceSize = 0;
    m_pieceBegin = std::chrono::steady_clock::now();
    if (packets.empty())
        return 0;
    const int error = av_write_frame(m_pieces.get(), nullptr);
    const std::int64_t end = m_pieces.flush();
    if (error < 0 || end < 0)
        return int(std::min<std::int64_t>(error, end));
    // The pictures follow the piece's index and the head of the data part. If the piece begins at
    // 1000 and its index has 200 bytes, they begin at 1208.
    m_index.goTo(m_end + m_partSize + partHead);
    for (const auto& packet : packets)
        m_index.add(*packet);
    m_end = end;
    return 0;
}

std::string VideoFile::complete() {
    const std::string syncError = m_sync->stop();
    const int ended = endPiece();
    if (m_end == m_begin) {
        m_onDrive.remove();
        return ended < 0 ? errorText(ended) : syncError;
    }
    const std::int64_t size = m_index.write(m_onDrive, m_end);
    // The file may end with a part of something that couldn't be written.
    m_onDrive.resize(size < 0 ? m_end : size);
    // Keep the indices of the pieces until the new one is safe.
    std::string reason = Common::File::sync(m_onDrive.handle());
    if (size >= 0 && reason.empty())
        reason =
            hidePieces() ? Common::File::sync(m_onDrive.handle()) : m_onDrive.errorString().toStdString();
    // A large file's size doesn't fit an int, so it is limited to 0 first: 5,000,000,000 becomes
    // 0, while an error such as -28 stays.
    const int error = std::min(ended, int(std::min<std::int64_t>(size, 0)));
    return error < 0 ? errorText(error) : syncError.empty() ? reason : syncError;
}

/// Turns everything between the file's head and the new index into the content of a single part.
bool VideoFile::hidePieces() {
    // Reaches exactly to the new index: with a first part of 28 bytes and pieces up to 5000, the
    // size is 4972, including the part's own head.
    const std::int64_t size = m_end - m_headSize;
    const bool isLarge = size > std::numeric_limits<std::uint32_t>::max();
    // The size 1 means that the real size follows the name, in 64 bits. Smaller files get their
    // size in its place.
    QByteArray part("\0\0\0\1mdat", partHead);
    if (isLarge)
        part.resize(2 * partHead);
    if (isLarge)
        qToBigEndian(qint64(size), part.data() + partHead);
    else
        qToBigEndian(std::uint32_t(size), part.data());
    return m_onDrive.seek(m_headSize) && m_onDrive.write(part) == part.size();
}

} // namespace Mp4
