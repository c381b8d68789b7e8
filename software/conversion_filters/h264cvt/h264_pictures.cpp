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

/// As decoders want it: key frames with their parameter sets, which change with the camera's settings.
QByteArray accessUnit(const CompressedFrame& frame) {
    QByteArray unit;
    if (frame.isKeyFrame)
        unit = parameterSet(frame.sequenceParameters) + parameterSet(frame.pictureParameters);
    return unit.append(reinterpret_cast<const char*>(frame.picture.data()), int(frame.picture.size()));
}

const std::uint8_t* bytes(const QByteArray& unit) {
    return reinterpret_cast<const std::uint8_t*>(unit.data());
}

} // namespace

std::pair<std::uint32_t, std::uint32_t> pictureSize(const CompressedFrame& keyFrame) {
    QByteArray unit = accessUnit(keyFrame);
    const int size = unit.size();
    unit.append(AV_INPUT_BUFFER_PADDING_SIZE, '\0');
    const AvPointer<AVCodecContext> codec(avAllocated(avcodec_alloc_context3(nullptr)));
    AVCodecParserContext* const parser = avAllocated(av_parser_init(AV_CODEC_ID_H264));
    parser->flags = PARSER_FLAG_COMPLETE_FRAMES;
    std::uint8_t* parsed;
    int parsedSize;
    av_parser_parse2(parser, codec.get(), &parsed, &parsedSize, bytes(unit), size, AV_NOPTS_VALUE,
                     AV_NOPTS_VALUE, 0);
    const std::pair found(std::max(parser->width, 0), std::max(parser->height, 0));
    av_parser_close(parser);
    return found;
}

const AVFrame* H264Pictures::picture(const NumberedRecord& record, bool keeps) {
    if (const AVFrame* const kept = m_kept.find(record.number, record.time))
        return kept;
    const auto decodeAndKeep = [&](const NumberedRecord& next, std::size_t toCome) {
        const AVFrame* const picture = decode(next);
        if (picture)
            m_kept.add(next.number, next.time, *picture, toCome, keeps);
        return picture;
    };
    if (!record.frame.isKeyFrame) {
        // After a gap there is nothing up to the next key frame, and no need to look each time.
        const bool isLost = m_last && !m_last->isDecoded && isNext(record);
        const auto missing = isLost ? std::nullopt : missingBefore(record);
        if (!missing) {
            m_last = {record.number, record.frame.counter, false};
            return nullptr;
        }
        for (std::size_t left = missing->size(); left > 0; --left)
            decodeAndKeep((*missing)[left - 1], left);
    }
    return decodeAndKeep(record, 0);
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
        if (!before || !before->frame.isOfSeries() || before->frame.counter + 1 != first.frame.counter ||
            (size += before->bytes->getSize()) > walkLimit)
            return std::nullopt;
        missing.push_back(std::move(*before));
    }
    return missing;
}

const AVFrame* H264Pictures::decode(const NumberedRecord& record) {
    if (record.frame.isKeyFrame && !(isNext(record) && m_last->isDecoded))
        m_decoder.reset();
    m_last = {record.number, record.frame.counter, true};
    const QByteArray unit = accessUnit(record.frame);
    return m_decoder.decode(bytes(unit), unit.size());
}

} // namespace Common::ConversionFilter
