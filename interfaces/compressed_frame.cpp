#include "interfaces/compressed_frame.h"

#include <cstddef>
#include <cstring>

namespace {

/// As stored, little-endian.
struct [[gnu::packed]] Header {
    std::uint32_t recordSize;
    std::uint32_t reserved;
    std::uint32_t pictureSize;
    std::uint32_t sequenceParametersSize;
    std::uint32_t pictureParametersSize;
    std::uint32_t codec;
    std::uint64_t counter;
    std::uint8_t isKeyFrame;
};
static_assert(sizeof(Header) == CompressedFrame::headerSize && offsetof(Header, counter) == 24);

} // namespace

std::optional<CompressedFrame> CompressedFrame::read(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < headerSize)
        return {};
    Header header;
    std::memcpy(&header, bytes.data(), headerSize);
    const std::uint64_t size = std::uint64_t(headerSize) + header.pictureSize +
                               header.sequenceParametersSize + header.pictureParametersSize;
    if (header.recordSize != size || size > bytes.size() || header.pictureSize == 0 ||
        header.codec > std::uint32_t(Codec::Jpeg))
        return {};
    const auto parts = bytes.subspan(headerSize);
    return CompressedFrame{
        .codec = Codec(header.codec),
        .isKeyFrame = header.isKeyFrame != 0,
        .counter = header.counter,
        .picture = parts.first(header.pictureSize),
        .sequenceParameters = parts.subspan(header.pictureSize, header.sequenceParametersSize),
        .pictureParameters = parts.subspan(std::size_t(header.pictureSize) + header.sequenceParametersSize,
                                           header.pictureParametersSize)};
}

std::optional<CompressedFrame> CompressedFrame::read(const Common::Frame& frame) {
    const Common::BufferHandle buffer = frame.getBuffer();
    return buffer ? read({buffer->getData(), buffer->getSize()}) : std::nullopt;
}

bool CompressedFrame::standsAlone(const Common::Frame& frame) {
    const auto compressed = read(frame);
    return !compressed || compressed->isKeyFrame || !compressed->isOfSeries();
}

bool CompressedFrame::isOfSeries(const Common::Frame& frame) {
    const auto compressed = read(frame);
    return compressed && compressed->isOfSeries();
}

std::uint64_t CompressedFrame::recordSize() const {
    return headerSize + picture.size() + sequenceParameters.size() + pictureParameters.size();
}

void CompressedFrame::write(std::uint8_t* record) const {
    std::uint8_t* end = record + headerSize;
    for (const auto& part : {picture, sequenceParameters, pictureParameters}) {
        if (!part.empty())
            std::memmove(end, part.data(), part.size());
        end += part.size();
    }
    const Header header{.recordSize = std::uint32_t(recordSize()),
                        .reserved = 0,
                        .pictureSize = std::uint32_t(picture.size()),
                        .sequenceParametersSize = std::uint32_t(sequenceParameters.size()),
                        .pictureParametersSize = std::uint32_t(pictureParameters.size()),
                        .codec = std::uint32_t(codec),
                        .counter = counter,
                        .isKeyFrame = isKeyFrame};
    std::memcpy(record, &header, sizeof header);
}
