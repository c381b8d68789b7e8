#pragma once

#include "common/ffmpeg/h264_decoder.h"
#include "software/conversion_filters/h264cvt/picture_store.h"
#include "software/conversion_filters/h264cvt/record_source.h"

#include <utility>
#include <vector>

namespace Common::ConversionFilter {

/// Returns the width and height of a key frame's picture without decoding it, or 0 if they can't be read.
std::pair<std::uint32_t, std::uint32_t> pictureSize(const CompressedFrame& keyFrame);

/// Decodes the H.264 records of a camera, in any order. Each picture needs those before it, back to a key
/// frame. If some of these were skipped, they are fetched from the `RecordSource`, which is usually the
/// recording, and decoded first.
///
/// Some cameras send pictures earlier than they are to be shown. The first record still gets the first
/// picture, and so on. For this, some of the following records are decoded as well.
class H264Pictures {
public:
    explicit H264Pictures(const RecordSource& recordSource) : m_recordSource(recordSource) {}

    /// Returns the picture of a record, or null if a record that it needs isn't available. The picture is
    /// valid until the next call.
    ///
    /// Live pictures are returned one after the other, each as soon as possible, because the later records
    /// don't exist yet. If the caller passes a live record again, there are no later ones. For recordings,
    /// the last decoded pictures are kept.
    const AVFrame* picture(const NumberedRecord& record, bool isLive);
    /// Returns true if the last record has no picture only because this comes with a later record.
    bool isLate() const { return m_isLate; }

private:
    /// The last record that was requested or decoded.
    struct Position {
        std::uint64_t number;
        std::uint64_t counter;
        bool isDecoded;
    };

    /// A record whose picture the decoder hasn't returned yet.
    struct Waiting {
        std::uint64_t number;
        Timestamp time;
    };

    bool isNext(const NumberedRecord& record) const;
    bool isWaiting(const NumberedRecord& record) const;
    /// Returns the records that must be decoded before this one, the latest first. If `looksFar` is true,
    /// goes back to the key frame before the last one. Returns nothing if a record isn't available.
    std::optional<std::vector<NumberedRecord>> missingBefore(const NumberedRecord& record,
                                                             bool looksFar = false) const;
    /// Decodes the missing records, then `record` itself, and then the records that its picture is waiting
    /// for.
    const AVFrame* decodeTo(const NumberedRecord& record, const std::vector<NumberedRecord>& missing,
                            bool isLive);
    /// Decodes a record. If the decoder returns a picture, stores it for the first record that is waiting for
    /// its picture.
    const AVFrame* decode(const NumberedRecord& record, std::size_t toCome, bool isLive);
    void decodeNext(bool isLive);
    const AVFrame* keep(const AVFrame* picture, std::size_t toCome, bool isLive);

    const RecordSource& m_recordSource;
    H264Decoder m_decoder{1};
    std::optional<Position> m_last;
    std::deque<Waiting> m_waiting;
    bool m_isLate = false;
    PictureStore m_kept;
};

} // namespace Common::ConversionFilter
