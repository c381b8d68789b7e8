/*
 * Converts YUV 4:2:2 frames to RGB with 24 or 48 bits per pixel or to monochrome, swaps their byte
 * order, and stretches video-range RGB to the full range. Each function reads the data type, sets
 * up the rows of its frames and passes a row function to `forEachRow`. Deeper samples are reduced
 * to 8 bits first, except for 48-bit RGB, where a lookup table adapts them to the target depth.
 * Results go into new frames, but `expandVideoRange` changes its frame in place.
 */
#include "common/video_processor/yuv_422.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/color_rows.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"

#include <algorithm>
#include <array>
#include <vector>

namespace Common::VideoProcessor {

namespace {

/// For BT.601, the matrix itself stretches the result to the full range.
YuvRowFormat rowFormat(VideoFormat format) {
    // Also serves as the format check for the callers: whatever isn't listed here throws before
    // they allocate a result.
    switch (format) {
    case VideoFormat::YCbCr422Bt601:
    case VideoFormat::CbYCr422Bt601:
        return {bt601, isChromaFirst(format), false};
    case VideoFormat::YCbCr422Bt709:
    case VideoFormat::CbYCr422Bt709:
        return {bt709, isChromaFirst(format), true};
    case VideoFormat::Yuv422:
    case VideoFormat::Uyv422:
        return {analogYuv, isChromaFirst(format), true};
    default:
        raise("Frame not in YUV format.");
    }
}

FrameHandle with8BitSamples(FrameHandle frame) {
    // Frames that already have 8 bits are passed on without a copy.
    return getBitDepth(frame->getDataType()) == 8 ? frame : reduceTo8Bit(frame);
}

/// Returns a table that converts values with `depth` bits to values with `targetBits`.
std::vector<std::uint16_t> levels(std::uint32_t depth, std::uint32_t targetBits, bool expandRange) {
    // Moves lower depths up to the top of the target range: from 10 to 16 bits, the shift is 6. If
    // the source is deeper than the target, the shift is 0.
    const std::uint32_t shift = std::max(depth, targetBits) - depth;
    std::uint64_t darkest = 0, range = 1, maxValue = 1; // no stretching
    // Black is 64 and white is 940 in 10 bits; in 16 bits, they are 64 times that, 4096 and 60160.
    // Other target depths aren't stretched, even if `expandRange` is set.
    if (expandRange && (targetBits == 10 || targetBits == 16)) {
        maxValue = (1U << targetBits) - 1;
        darkest = 64U << (targetBits - 10);
        range = (targetBits == 10 ? 940 : 60160) - darkest;
    }
    // One entry for each possible sample, so 1024 for 10 bits. Callers must limit `depth`, because
    // the size doubles with every bit.
    std::vector<std::uint16_t> table(std::size_t(1) << depth);
    for (std::size_t value = 0; value < table.size(); ++value) {
        // Values below black are set to 0 here, because the unsigned subtraction would wrap around
        // to a huge number.
        const std::uint64_t shifted = value << shift, above = shifted < darkest ? 0 : shifted - darkest;
        // Adding `range` before dividing by `2 * range` rounds to the nearest value. From 10 to 10
        // bits, 502 is 438 above black: 438 * 1023 / 876 = 511.5 becomes 512. Values above white
        // are limited to `maxValue`. The products can exceed 32 bits, hence the 64-bit types.
        table[value] = static_cast<std::uint16_t>(
            range == 1 ? shifted : std::min((2 * above * maxValue + range) / (2 * range), maxValue));
    }
    return table;
}

DataTypeHandle rgbDataType(const DataTypeHandle& type, VideoFormat format, std::uint32_t bitDepth) {
    if (!type)
        raise("Can't process frame with empty data type.");
    const DataTypeHandle result = type->clone();
    setVideoFormat(*result, format);
    setBitDepth(*result, bitDepth);
    // The bit depth counts a whole pixel here, so rows have 3 or 6 bytes per pixel and no padding.
    setStride(*result, bitDepth / 8 * getWidth(type));
    return result;
}

// Stretches 8-bit video range, 16..235, to 0..255, rounded to the nearest value. For example, 125
// gives (109 * 510 + 219) / 438 = 127. Values outside the range become 0 or 255.
constexpr std::array<std::uint8_t, 256> fullRange = [] {
    std::array<std::uint8_t, 256> table{};
    for (int value = 0; value < 256; ++value)
        table[value] = static_cast<std::uint8_t>(value < 16    ? 0
                                                 : value > 234 ? 255
                                                               : ((value - 16) * 255 * 2 + 219) / (219 * 2));
    return table;
}();

} // namespace

FrameHandle convertYuvToRgb(FrameHandle frame, BufferAllocator allocator) {
    const DataTypeHandle type = videoType(frame);
    const YuvRowFormat format = rowFormat(getVideoFormat(type));
    // The format comes from the original type, but the rows must come from `source`, which may be
    // a new frame with another stride.
    const FrameHandle source = with8BitSamples(frame);
    const PixelRows in = pixelRows(source, 2);
    const FrameHandle result = frame->createWithDataType(rgb24DataType(type), 0, allocator);
    const PixelRows out = pixelRows(result, 3);
    const std::size_t width = getWidth(type);
    forEachRow(getHeight(type), matrixCost * 3 * width,
               [&](std::size_t y) { yuv422ToRgb(in.row(y), out.row(y), width, format); });
    return result;
}

FrameHandle convertYuvToRgb48(FrameHandle frame, std::uint32_t targetBits) {
    const DataTypeHandle type = videoType(frame);
    const std::uint32_t depth = getBitDepth(type);
    if (!isYuv422Format(getVideoFormat(type)))
        raise("Frame is not in YUV format.");
    // The 8-bit conversion already stretches the range, so only the word size changes here. With 8
    // target bits, the words keep the values 0..255.
    if (depth <= 8)
        return convertTo16Bit(convertYuvToRgb(frame),
                              targetBits == 8 ? Widening::KeepValues : Widening::FullRange);
    if (depth > 16)
        raise(text("Can't convert samples of ", depth, " bits to RGB."));

    const YuvRowFormat format = rowFormat(getVideoFormat(type));
    // Built once and then only read by all rows. The stretching is already part of the table, so
    // the row function gets just the matrix and the sample order.
    const std::vector<std::uint16_t> table = levels(depth, targetBits, format.expandRange);
    // Two 16-bit samples per pixel in, three out.
    const PixelRows in = pixelRows(frame, 4);
    const FrameHandle result = frame->createWithDataType(rgb48DataType(type), 0, defaultAllocator);
    const PixelRows out = pixelRows(result, 6);
    const std::size_t width = getWidth(type);
    forEachRow(getHeight(type), matrixCost * 6 * width, [&](std::size_t y) {
        yuv422ToRgb48(in.row(y), out.row(y), width, format.matrix, format.chromaFirst, table);
    });
    return result;
}

FrameHandle convertYuvToMonochrome(FrameHandle frame, BufferAllocator allocator) {
    const DataTypeHandle type = videoType(frame);
    const bool chromaFirst = rowFormat(getVideoFormat(type)).chromaFirst;
    const FrameHandle source = with8BitSamples(frame);
    const PixelRows in = pixelRows(source, 2);
    const std::uint32_t width = getWidth(type), height = getHeight(type);
    // This type is created from scratch and not cloned, so the timestamp and the frame number have
    // to be passed on explicitly below.
    const DataTypeHandle resultType = VideoDataType::create(8, width, width, height, VideoFormat::Monochrome);
    const FrameHandle result = Frame::create(resultType, allocator(resultType->getSize(true)),
                                             frame->getTimestamp(), frame->getFrameNumber());
    const PixelRows out = pixelRows(result, 1);
    // Keeps only the luma byte of each pair, which is the upper one if chroma comes first. Its
    // values aren't stretched.
    forEachRow(height, width,
               [&](std::size_t y) { copyHalves(in.row(y), out.row(y), width, 2, chromaFirst); });
    return result;
}

FrameHandle swapYuv422Order(FrameHandle frame) {
    const DataTypeHandle type = videoType(frame);
    const PixelRows in = pixelRows(frame, 1);
    const FrameHandle result = frame->createWithDataType(type, 0, defaultAllocator);
    const PixelRows out = pixelRows(result, 1);
    // Works on the whole stride, including any padding, as both frames have the same type. An odd
    // last byte has no partner and is copied: with a stride of 1281, 640 pairs are swapped and
    // byte 1280 stays as it is.
    forEachRow(getHeight(type), in.stride, [&](std::size_t y) {
        exchangeHalves(in.row(y), out.row(y), in.stride / 2, 2);
        if (in.stride % 2 == 1)
            out.row(y)[in.stride - 1] = in.row(y)[in.stride - 1];
    });
    return result;
}

void expandVideoRange(FrameHandle frame) {
    const DataTypeHandle type = videoType(frame);
    const PixelRows rows = pixelRows(frame, 3);
    // Leaves out any padding at the end of the rows. A second call on the same frame would stretch
    // the values again.
    const std::size_t rowBytes = std::size_t(getWidth(type)) * 3;
    forEachRow(getHeight(type), rowBytes, [&](std::size_t y) {
        std::uint8_t* row = rows.row(y);
        for (std::size_t i = 0; i < rowBytes; ++i)
            row[i] = fullRange[row[i]];
    });
}

DataTypeHandle rgb24DataType(DataTypeHandle type) {
    return rgbDataType(type, VideoFormat::Rgb24, 24);
}

DataTypeHandle rgb48DataType(DataTypeHandle type) {
    return rgbDataType(type, VideoFormat::Rgb48, 48);
}

} // namespace Common::VideoProcessor
