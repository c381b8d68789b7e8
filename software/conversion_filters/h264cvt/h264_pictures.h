#pragma once

#include "common/ffmpeg/h264_decoder.h"
#include "software/conversion_filters/h264cvt/picture_store.h"
#include "software/conversion_filters/h264cvt/record_source.h"

#include <utility>
#include <vector>

namespace Common::ConversionFilter {

/// Width and height of a key frame's picture, without decoding it; 0 when they can't be read.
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

    /// Null when there is none, for one that it needs can't be had; else it holds until the next
    /// call. Live pictures come one after the other, each as soon as it can: nobody has the later records
    /// yet. Who asks for such a record once more knows that no others come. Of others those decoded last stay
    /// at hand.
    const AVFrame* picture(const NumberedRecord& record, bool isLive);
    /// Whether there is none only because it comes with a later record.
    bool isLate() const { return m_isLate; }

private:
    /// What was asked for last.
    struct Position {
        std::uint64_t number;
        std::uint64_t counter;
        bool isDecoded;
    };

    /// A record whose picture is yet to come.
    struct Waiting {
        std::uint64_t number;
        Timestamp time;
    };

    bool isNext(const NumberedRecord& record) const;
    bool isWaiting(const NumberedRecord& record) const;
    /// What lies between the decoder's state and this record, the latest first; with `looksFar` back to the
    /// key frame before the last one.
    std::optional<std::vector<NumberedRecord>> missingBefore(const NumberedRecord& record,
                                                             bool looksFar = false) const;
    /// Decodes those, then the record, and what its picture waits for.
    const AVFrame* decodeTo(const NumberedRecord& record, const std::vector<NumberedRecord>& missing,
                            bool isLive);
    /// The picture that comes of it is kept as that of the record whose turn it is.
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
