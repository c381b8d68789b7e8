/*
 * Copies frames with packed samples into new frames where each sample has whole bytes. `unpack`
 * derives the row layout from the data type, checks it against the stride and the buffer, and only
 * then allocates the result. An `UnpackProcessor` holds this layout and the rows of both frames,
 * and `runProcessor` applies it to the image in bands. The pack type decides which row function
 * does the work.
 */
#include "common/video_processor/unpack.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/color_rows.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/processor.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"

#include <boost/make_shared.hpp>

namespace Common::VideoProcessor {

namespace {

/// The layout of a row in a packed frame.
struct PackedRow {
    std::size_t samples;
    std::size_t sampleBytes; ///< in the unpacked row
    std::size_t bytes;       ///< minimum stride of the packed rows; cameras round it down
    BitPacking bits{};       ///< for pack types without gaps between the samples
};

PackedRow bitwiseRow(std::size_t samples, std::uint32_t depth, BitPacking of10, BitPacking of12) {
    // The divisions drop a partial last byte: five 12-bit samples need 7.5 bytes, but 3 * 5 / 2
    // gives 7.
    if (depth == 12)
        return {samples, 2, 3 * samples / 2, of12};
    if (depth == 10)
        return {samples, 2, 10 * samples / 8, of10};
    raise(text("Can't unpack. Unsupported bit depth (", depth, ")."));
}

PackedRow packedRow(const DataTypeHandle& type) {
    const PackType packType = getPackType(type);
    const std::uint32_t depth = getBitDepth(type);
    const std::size_t width = getWidth(type);
    // In YUV 4:2:2, each pixel has one luma and one chroma sample, so 640 pixels make 1280
    // samples.
    const std::size_t samples = isYuv422Format(getVideoFormat(type)) ? 2 * width : width;
    const std::size_t sampleBytes = depth == 8 ? 1 : 2;
    switch (packType) {
    case PackType::BitwiseLsb:
        return bitwiseRow(samples, depth, BitPacking::Lsb10, BitPacking::Lsb12);
    case PackType::BitwiseMsb:
        return bitwiseRow(samples, depth, BitPacking::Msb10, BitPacking::Pair12);
    case PackType::Pixel10To12:
        return {samples, 2, 3 * samples / 2, BitPacking::Pair10};
    // Here a sample is a whole pixel of three bytes, so that `samples * sampleBytes` is still the
    // size of an unpacked row.
    case PackType::Rgb24ToRgb32:
        return {width, 3, 4 * width};
    // Each sample is the lower half of a group twice its size, so 640 samples of 8 bits take 1280
    // bytes.
    case PackType::TwoPixelsPerDword:
        return {samples, sampleBytes, 2 * sampleBytes * samples};
    default:
        raise(text("Can't unpack. Unsupported pack type (", static_cast<std::uint32_t>(packType), ")."));
    }
}

/// Unpacks the rows of a frame.
class UnpackProcessor final : public Processor {
public:
    UnpackProcessor(FrameHandle input, FrameHandle output, const PackedRow& row)
        : Processor(input, output),
          m_packType(getPackType(input->getDataType())),
          m_row(row),
          m_in{input->getBuffer()->getData(), getStride(input->getDataType())},
          m_inBytes(input->getBuffer()->getSize()),
          m_out(pixelRows(output, getBytesPerPixel(output->getDataType()))) {}

    boost::shared_ptr<Processor> clone() override { return boost::make_shared<UnpackProcessor>(*this); }

    void process(const Rect& band) override {
        for (std::size_t y = band.y; y < std::size_t(band.y) + band.height; ++y) {
            if (m_packType == PackType::Rgb24ToRgb32)
                dropFourthByte(m_in.row(y), m_out.row(y), m_row.samples);
            else if (m_packType == PackType::TwoPixelsPerDword)
                copyHalves(m_in.row(y), m_out.row(y), m_row.samples, 2 * m_row.sampleBytes, false);
            else
                unpackBits(m_in.row(y), m_inBytes - y * m_in.stride, m_out.row(y), m_row.samples, m_row.bits);
        }
    }

private:
    PackType m_packType;
    PackedRow m_row;
    PixelRows m_in;
    // Size of the whole buffer. `process` subtracts what lies before a row, so `unpackBits` knows
    // where the data ends: with a stride of 1000, row 3 of a 4000-byte buffer has 1000 readable
    // bytes.
    std::size_t m_inBytes;
    PixelRows m_out;
};

} // namespace

FrameHandle unpack(FrameHandle frame) {
    if (!frame)
        raise("Can't process empty frame.");
    const DataTypeHandle type = frame->getDataType();
    if (getPackType(type) == PackType::None)
        return frame;

    const PackedRow row = packedRow(type);
    const std::uint32_t width = getWidth(type), height = getHeight(type);
    // The row functions write `samples * sampleBytes` bytes per row, so this must be exactly one
    // row of the result. For 12-bit YUV 4:2:2 with 640 pixels, 1280 * 2 bytes only match if a
    // pixel has 4 bytes.
    if (row.samples * row.sampleBytes != std::size_t(width) * getBytesPerPixel(type))
        raise(text("Can't unpack. Unsupported video format (", type->toString(), ")."));
    // Must come before the processing, because `dropFourthByte` and `copyHalves` aren't told where
    // the buffer ends.
    if (row.bytes > getStride(type) || frame->getBuffer()->getSize() < type->getSize(true))
        raise("Can't unpack. Invalid pack type for current image resolution.");

    const FrameHandle result = frame->createWithDataType(unpackedDataType(type), 0, defaultAllocator);
    runProcessor(boost::make_shared<UnpackProcessor>(frame, result, row), {0, 0, width, height},
                 bandCount(height, row.samples * row.sampleBytes));
    return result;
}

DataTypeHandle unpackedDataType(DataTypeHandle type) {
    const PackType packType = getPackType(type);
    const DataTypeHandle result = type->clone();
    if (packType != PackType::None) {
        // The new rows have no padding. A frame that isn't packed keeps its stride.
        setStride(*result, getBytesPerPixel(type) * getWidth(type));
        setPackType(*result, PackType::None);
    }
    return result;
}

} // namespace Common::VideoProcessor
