#pragma once

#include "common/ffmpeg/h264_decoder.h"
#include "software/conversion_filters/h264cvt/earlier_records.h"
#include "software/conversion_filters/h264cvt/picture_store.h"

#include <utility>
#include <vector>

namespace Common::ConversionFilter {

/// Width and height of a key frame's picture, without decoding it; 0 when they can't be read.
std::pair<std::uint32_t, std::uint32_t> pictureSize(const CompressedFrame& keyFrame);

/// A camera's H.264 records as pictures, in any order. Each needs those before it, back to a key
/// frame: where some were passed over, they are fetched and decoded on the way.
class H264Pictures {
public:
    explicit H264Pictures(const EarlierRecords& earlier) : m_earlier(earlier) {}

    /// Null when there is none, for one that it needs can't be had; else it holds until the next
    /// call. With `keeps` the pictures decoded last stay at hand.
    const AVFrame* picture(const NumberedRecord& record, bool keeps);

private:
    /// What was asked for last.
    struct Position {
        std::uint64_t number;
        std::uint64_t counter;
        bool isDecoded;
    };

    bool isNext(const NumberedRecord& record) const;
    /// What lies between the decoder's state and this record, the latest first.
    std::optional<std::vector<NumberedRecord>> missingBefore(const NumberedRecord& record) const;
    const AVFrame* decode(const NumberedRecord& record);

    const EarlierRecords& m_earlier;
    H264Decoder m_decoder{1};
    std::optional<Position> m_last;
    PictureStore m_kept;
};

} // namespace Common::ConversionFilter
