#include "software/conversion_filters/h264cvt/h264_pictures.h"

#include <QByteArray>

#include <algorithm>

namespace Common::ConversionFilter {

namespace {

/// For all records of one walk; cameras without key frames would fill the memory.
constexpr std::uint64_t walkLimit = 256 * 1024 * 1024;

/// Some texts hold the start code as well: twice does no harm.
QByteArray parameterSet(std::span<const std::uint8_t> base64) {
    const auto end = std::find(base64.begin(), base64.end(), 0);
    return QByteArray("\0\0\0\1", 4) +
           QByteArray::fromBase64({reinterpret_cast<const char*>(base64.data()), int(end - base64.begin())});
}

} // namespace

const AVFrame* H264Pictures::picture(const NumberedRecord& record, bool keeps) {
    if (const AVFrame* const kept = m_kept.find(record.number, record.time))
        return kept;
    if (!record.frame.isKeyFrame) {
        // After a gap there is nothing up to the next key frame, and no need to look each time.
        const bool isLost = m_last && !m_last->isDecoded && isNext(record);
        const auto missing = isLost ? std::nullopt : missingBefore(record);
        if (!missing) {
            m_last = {record.number, record.frame.counter, false};
            return nullptr;
        }
        for (auto earlier = missing->rbegin(); earlier != missing->rend(); ++earlier)
            decode(*earlier, keeps);
    }
    return decode(record, keeps);
}

bool H264Pictures::isNext(const NumberedRecord& record) const {
    // Counters begin anew with each session. Live frames' numbers may jump, but those are no
    // recording to look into.
    return m_last && record.frame.counter == m_last->counter + 1 &&
           (record.number == m_last->number + 1 || !m_earlier.fetch(record.number - 1));
}

std::optional<std::vector<NumberedRecord>> H264Pictures::missingBefore(const NumberedRecord& record) const {
    std::vector<NumberedRecord> missing;
    std::uint64_t size = 0;
    for (NumberedRecord first = record; !first.frame.isKeyFrame && !(isNext(first) && m_last->isDecoded);
         first = missing.back()) {
        auto before = first.number > 0 ? m_earlier.fetch(first.number - 1) : std::nullopt;
        // Where a recording was interrupted, the counters jump.
        if (!before || before->frame.codec != CompressedFrame::Codec::H264 ||
            before->frame.counter + 1 != first.frame.counter ||
            (size += before->bytes->getSize()) > walkLimit)
            return std::nullopt;
        missing.push_back(std::move(*before));
    }
    return missing;
}

const AVFrame* H264Pictures::decode(const NumberedRecord& record, bool keeps) {
    const CompressedFrame& frame = record.frame;
    QByteArray unit;
    if (frame.isKeyFrame) {
        if (!m_last || !m_last->isDecoded || !isNext(record))
            m_decoder.reset();
        // Each time: the camera may have been set to another size.
        unit = parameterSet(frame.sequenceParameters) + parameterSet(frame.pictureParameters);
    }
    unit.append(reinterpret_cast<const char*>(frame.picture.data()), int(frame.picture.size()));
    m_last = {record.number, frame.counter, true};
    const AVFrame* const picture =
        m_decoder.decode(reinterpret_cast<const std::uint8_t*>(unit.data()), unit.size());
    if (picture && keeps)
        m_kept.add(record.number, record.time, *picture);
    return picture;
}

} // namespace Common::ConversionFilter
