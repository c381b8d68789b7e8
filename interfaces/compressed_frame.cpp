/*
 * Converts between stored records and `CompressedFrame`. Reading validates the header and then
 * returns views into the caller's bytes, without copying the parts; writing lays out the parts in
 * the same order behind a header. The queries on a `Common::Frame` parse its buffer anew at each
 * call and treat one without a valid record as uncompressed. `startsGradualRefresh` also looks
 * inside the H.264 data.
 */
#include "interfaces/compressed_frame.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

/// The header of a record, as stored. All numbers are little-endian.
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
// Six 4-byte numbers put the counter at 24; its 8 bytes and the flag make 33. Without packing,
// padding would enlarge the structure.
static_assert(sizeof(Header) == CompressedFrame::headerSize && offsetof(Header, counter) == 24);

} // namespace

std::optional<CompressedFrame> CompressedFrame::read(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < headerSize)
        return {};
    Header header;
    // Copying avoids unaligned access, as the record can begin at any address.
    std::memcpy(&header, bytes.data(), headerSize);
    // The sum needs 64 bits: in 32 bits, large part sizes could wrap around to a small total and
    // pass the checks below.
    const std::uint64_t size = std::uint64_t(headerSize) + header.pictureSize +
                               header.sequenceParametersSize + header.pictureParametersSize;
    // The total must match the stored size exactly, but the buffer may be larger. These checks
    // also keep the `first` and `subspan` calls below within the buffer.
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

bool CompressedFrame::isIndependentlyDecodable(const Common::Frame& frame) {
    const auto compressed = read(frame);
    // No record means an uncompressed frame, which needs no predecessor. JPEG frames qualify even
    // without the key frame flag.
    return !compressed || compressed->isKeyFrame || !compressed->usesInterFrameCompression();
}

bool CompressedFrame::usesInterFrameCompression(const Common::Frame& frame) {
    const auto compressed = read(frame);
    return compressed && compressed->usesInterFrameCompression();
}

bool CompressedFrame::startsGradualRefresh() const {
    constexpr std::size_t startCode = 4;
    return isKeyFrame && usesInterFrameCompression() && picture.size() > startCode &&
           parseRecoveryPoint(picture.subspan(startCode)) == RecoveryPoint::Gradual;
}

// Steps through the messages of an information unit. For example, in 06 06 01 80 the first byte is
// the unit type, then come message type 6 and size 1; the top bit of 80 is set, so the result is
// `Immediate`. With 40 instead of 80 it is `Gradual`.
CompressedFrame::RecoveryPoint CompressedFrame::parseRecoveryPoint(std::span<const std::uint8_t> unit) {
    constexpr int typeBits = 0x1f, information = 6, recoveryPoint = 6;
    if (unit.empty() || (unit[0] & typeBits) != information)
        return RecoveryPoint::None;
    unit = unit.subspan(1);
    // Numbers above 254 are stored as the sum of several bytes.
    const auto takeNumber = [&] {
        // FF 2D yields 255 + 45 = 300. The first byte other than FF ends the number, as does the
        // end of the unit.
        std::size_t number = 0;
        for (std::uint8_t byte = 0xff; byte == 0xff && !unit.empty(); unit = unit.subspan(1))
            number += byte = unit[0];
        return number;
    };
    while (unit.size() > 2) {
        const std::size_t type = takeNumber(), size = takeNumber();
        // The message begins with the number of frames until the picture is complete. The number 0 is stored
        // as a single set bit.
        if (type == recoveryPoint)
            return unit.empty() || unit[0] & 0x80 ? RecoveryPoint::Immediate : RecoveryPoint::Gradual;
        // A damaged size may exceed what is left, and `subspan` must not go past the end.
        unit = unit.subspan(std::min(size, unit.size()));
    }
    return RecoveryPoint::None;
}

std::uint64_t CompressedFrame::recordSize() const {
    return headerSize + picture.size() + sequenceParameters.size() + pictureParameters.size();
}

void CompressedFrame::write(std::uint8_t* record) const {
    std::uint8_t* end = record + headerSize;
    // The picture is moved first, so if it already lies within the record, neither the parameter
    // sets nor the header can overwrite it beforehand. `memmove` permits the overlap.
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
