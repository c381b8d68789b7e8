#include "software/conversion_filters/h264cvt/h264_pictures.h"

#include <QByteArray>

#include <algorithm>
#include <utility>

namespace Common::ConversionFilter {

namespace {

/// Limit for the records fetched to decode one picture. Cameras that don't send key frames would fill the
/// memory otherwise.
constexpr std::uint64_t maxFetchedBytes = 256 * 1024 * 1024;

/// Returns a parameter set with its start code. Some records already contain the start code, but it can be
/// there twice.
QByteArray parameterSet(std::span<const std::uint8_t> base64) {
    const auto end = std::find(base64.begin(), base64.end(), 0);
    return QByteArray("\0\0\0\1", 4) +
           QByteArray::fromBase64({reinterpret_cast<const char*>(base64.data()), int(end - base64.begin())});
}

/// Returns the frame in the form that decoders need. Key frames begin with their parameter sets, which change
/// with the camera's settings.
QByteArray accessUnit(const CompressedFrame& frame) {
    QByteArray unit;
    if (frame.isKeyFrame)
        unit = parameterSet(frame.sequenceParameters) + parameterSet(frame.pictureParameters);
    return unit.append(reinterpret_cast<const char*>(frame.picture.data()), int(frame.picture.size()));
}

/// Returns true if decoding can begin with this key frame, but its picture may be incomplete.
bool isRecoveryPoint(const CompressedFrame& frame) {
    constexpr std::size_t startCode = 4;
    constexpr int typeBits = 0x1f, information = 6;
    return frame.picture.size() > startCode && (frame.picture[startCode] & typeBits) == information;
}

const std::uint8_t* bytes(const QByteArray& unit) {
    return reinterpret_cast<const std::uint8_t*>(unit.data());
}

} // namespace

std::pair<std::uint32_t, std::uint32_t> pictureSize(const CompressedFrame& keyFrame) {
    QByteArray unit = accessUnit(keyFrame);
    const int size = unit.size();
    unit.append(AV_INPUT_BUFFER_PADDING_SIZE, '\0');
    const AvPointer<AVCodecContext> codec(checkAllocated(avcodec_alloc_context3(nullptr)));
    AVCodecParserContext* const parser = checkAllocated(av_parser_init(AV_CODEC_ID_H264));
    parser->flags = PARSER_FLAG_COMPLETE_FRAMES;
    std::uint8_t* parsed;
    int parsedSize;
    av_parser_parse2(parser, codec.get(), &parsed, &parsedSize, bytes(unit), size, AV_NOPTS_VALUE,
                     AV_NOPTS_VALUE, 0);
    const std::pair found(std::max(parser->width, 0), std::max(parser->height, 0));
    av_parser_close(parser);
    return found;
}

const AVFrame* H264Pictures::picture(const NumberedRecord& record, bool isLive) {
    m_isLate = false;
    if (const AVFrame* const kept = m_kept.find(record.number, record.time))
        return kept;
    if (isWaiting(record)) {
        while (isWaiting(record))
            decodeNext(isLive);
        return m_kept.find(record.number, record.time);
    }
    // After a gap, nothing can be decoded until the next key frame. So don't search for earlier records with
    // every frame.
    const bool isUndecodable = m_last && !m_last->isDecoded && isNext(record);
    const auto missing = record.frame.isKeyFrame ? std::vector<NumberedRecord>()
                         : isUndecodable         ? std::nullopt
                                                 : missingBefore(record);
    if (!missing) {
        m_last = {record.number, record.frame.counter, false};
        m_waiting.clear();
        return nullptr;
    }
    const AVFrame* const found = decodeTo(record, *missing, isLive);
    if (found || isLive)
        return found;
    // If the camera renews its pictures bit by bit, the first pictures after a key frame aren't complete yet.
    // So begin with the key frame before the last one.
    const auto farther = missingBefore(record, true);
    return farther ? decodeTo(record, *farther, isLive) : nullptr;
}

bool H264Pictures::isNext(const NumberedRecord& record) const {
    // Counters start again with each session, so the frame numbers must follow each other, too. The numbers
    // of live frames may have gaps, but then there is no recording that could contain the frame before.
    return m_last && record.frame.counter == m_last->counter + 1 &&
           (record.number == m_last->number + 1 || !m_recordSource.fetch(record.number - 1));
}

bool H264Pictures::isWaiting(const NumberedRecord& record) const {
    return std::ranges::any_of(m_waiting, [&](const Waiting& waiting) {
        return waiting.number == record.number && waiting.time == record.time;
    });
}

std::optional<std::vector<NumberedRecord>> H264Pictures::missingBefore(const NumberedRecord& record,
                                                                       bool looksFar) const {
    bool isFar = looksFar;
    std::vector<NumberedRecord> missing;
    std::uint64_t size = 0;
    for (NumberedRecord first = record;; first = missing.back()) {
        if (first.frame.isKeyFrame) {
            if (!isFar)
                return missing;
            if (!isRecoveryPoint(first.frame))
                return std::nullopt; // later pictures can't be more complete
            isFar = false;
        } else if (!looksFar && isNext(first) && m_last->isDecoded) {
            return missing;
        }
        auto before = first.number > 0 ? m_recordSource.fetch(first.number - 1) : std::nullopt;
        // If the recording was interrupted, there is a gap in the counters.
        if (!before || !before->frame.usesInterFrameCompression() ||
            before->frame.counter + 1 != first.frame.counter ||
            (size += before->bytes->getSize()) > maxFetchedBytes)
            return std::nullopt;
        missing.push_back(std::move(*before));
    }
}

const AVFrame* H264Pictures::decodeTo(const NumberedRecord& record,
                                      const std::vector<NumberedRecord>& missing, bool isLive) {
    for (std::size_t left = missing.size(); left > 0; --left)
        decode(missing[left - 1], left, isLive);
    const AVFrame* const picture = decode(record, 0, isLive);
    if (isLive)
        return picture;
    while (isWaiting(record))
        decodeNext(isLive);
    return m_kept.find(record.number, record.time);
}

const AVFrame* H264Pictures::decode(const NumberedRecord& record, std::size_t toCome, bool isLive) {
    if (record.frame.isKeyFrame && !(isNext(record) && m_last->isDecoded)) {
        m_decoder.reset();
        m_waiting.clear();
    }
    m_last = {record.number, record.frame.counter, true};
    m_waiting.push_back({record.number, record.time});
    const QByteArray unit = accessUnit(record.frame);
    const AVFrame* const picture = m_decoder.decode(bytes(unit), unit.size());
    const bool isLate = m_waiting.size() <= std::size_t(m_decoder.delay());
    m_isLate = isLate && isLive;
    return isLate ? nullptr : keep(picture, toCome, isLive);
}

/// Decodes another record, because a picture is still waiting for it. If there are no more records, gets the
/// picture without them.
void H264Pictures::decodeNext(bool isLive) {
    if (m_last && !isLive) {
        const auto next = m_recordSource.fetch(m_last->number + 1);
        if (next && next->frame.usesInterFrameCompression() && isNext(*next)) {
            decode(*next, 0, isLive);
            return;
        }
    }
    m_last.reset(); // the decoder can't continue after this
    keep(m_decoder.finish(), 0, isLive);
}

const AVFrame* H264Pictures::keep(const AVFrame* picture, std::size_t toCome, bool isLive) {
    const Waiting owner = m_waiting.front();
    m_waiting.pop_front();
    if (!picture)
        return nullptr;
    m_kept.add(owner.number, owner.time, *picture, toCome, !isLive);
    return m_kept.latest();
}

} // namespace Common::ConversionFilter
