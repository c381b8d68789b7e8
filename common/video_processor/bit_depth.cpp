/*
 * Changes the depth or the channel order of the samples in a video frame, row by row. `samplesOf`
 * tells how many samples a pixel has and how many bytes each one takes, and most functions derive
 * from it the length of a row and whether they can handle the format. The conversions clone the
 * data type, adapt its depth, stride and format, and create a new frame from it before they fill
 * its rows. `shiftSamples` is the exception: it changes the samples of the given frame.
 */
#include "common/video_processor/bit_depth.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/color_rows.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"

#include <algorithm>

namespace Common::VideoProcessor {

namespace {

// How a pixel is stored. RGB48 has 3 samples of 2 bytes, which makes 6 bytes per pixel.
struct Samples {
    std::uint32_t perPixel = 0; ///< 0 if the format doesn't exist with this depth
    std::uint32_t bytes = 0;

    std::uint32_t pixelBytes() const { return perPixel * bytes; }
};

// For the color formats, the depth is that of the whole pixel and must match the format exactly.
// For the others it is that of one sample.
Samples samplesOf(const DataType& type) {
    const VideoFormat format = getVideoFormat(type);
    const std::uint32_t depth = getBitDepth(type);
    switch (format) {
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
        return depth == 24 ? Samples{3, 1} : Samples{};
    case VideoFormat::Rgb32:
    case VideoFormat::Bgr32:
        return depth == 32 ? Samples{4, 1} : Samples{};
    case VideoFormat::Rgb48:
    case VideoFormat::Bgr48:
        return depth == 48 ? Samples{3, 2} : Samples{};
    default:
        if (depth < 8 || depth > 32)
            return {};
        // In YUV 4:2:2 each pixel has its own luma sample and one of the two chroma samples that
        // it shares with its neighbor. Depths are rounded up to 1, 2 or 4 bytes, so 12 bits take 2
        // bytes and 24 bits take 4.
        return {isYuv422Format(format) ? 2U : 1U, depth == 8 ? 1U : depth <= 16 ? 2U : 4U};
    }
}

/// Reports samples that already have the requested depth or can't be scaled to it.
[[noreturn]] void raiseUnsupportedScaling(const char* depths, unsigned channels) {
    raise(text("Attempted to call function \"ippiScale_", depths, "_C", channels,
               "R\" which is not intended to be called."));
}

/// Before scaling 16-bit samples, shifts them to the left by `shift`.
FrameHandle scaledTo8Bit(FrameHandle frame, const DataType& type, unsigned shift) {
    const Samples samples = samplesOf(type);
    if (samples.perPixel == 0)
        raise(text("Can't convert ", type.toString().c_str(), " to 8 bits."));
    // This also rejects RGB32 and BGR32, so a pixel has at most three samples from here on.
    if (samples.bytes == 1)
        raiseUnsupportedScaling("8u8u", samples.perPixel);
    const PixelRows in = pixelRows(frame, samples.pixelBytes());
    // One factor is widened first, so that the product isn't computed in 32 bits.
    const std::size_t rowSamples = std::size_t(getWidth(type)) * samples.perPixel;

    const DataTypeHandle resultType = type.clone();
    // Three samples can only mean RGB48 or BGR48 here, because the 24-bit formats have been
    // rejected above.
    const bool rgb = samples.perPixel == 3;
    setBitDepth(*resultType, rgb ? 24 : 8);
    // One byte per sample, without padding: a row of 640 RGB48 pixels becomes 1920 bytes.
    setStride(*resultType, static_cast<std::uint32_t>(rowSamples));
    if (rgb)
        setVideoFormat(*resultType,
                       getVideoFormat(type) == VideoFormat::Rgb48 ? VideoFormat::Rgb24 : VideoFormat::Bgr24);
    const FrameHandle result = frame->createWithDataType(resultType, 0, defaultAllocator);
    const PixelRows out = pixelRows(result, samples.perPixel);
    forEachRow(getHeight(type), rowSamples, [&](std::size_t y) {
        // The shift isn't needed for 4-byte samples. `reduceTo8Bit`, which alone passes one other
        // than 0, doesn't accept them.
        if (samples.bytes == 2)
            scale16To8(in.row(y), out.row(y), rowSamples, shift);
        else
            scale32To8(in.row(y), out.row(y), rowSamples);
    });
    return result;
}

[[noreturn]] void raiseUnsupportedFormat(VideoFormat format) {
    raise(text("Video format \"", videoFormatToString(format).c_str(), "\" is not supported."));
}

} // namespace

FrameHandle shiftSamples(FrameHandle frame, std::int32_t bits) {
    const DataTypeHandle type = videoType(frame);
    const Samples samples = samplesOf(*type);
    // A format with an unknown layout is not an error here. The frame is returned unchanged.
    if (samples.perPixel == 0 || bits == 0)
        return frame;
    const PixelRows rows = pixelRows(frame, samples.pixelBytes());
    const std::size_t rowSamples = std::size_t(getWidth(type)) * samples.perPixel;
    const std::int32_t all = 8 * static_cast<std::int32_t>(samples.bytes);
    // Shifting by the full width already removes every bit, so a shift of 40 is treated as 16 for
    // 2-byte samples.
    bits = std::clamp(bits, -all, all);
    forEachRow(getHeight(type), rowSamples * samples.bytes,
               [&](std::size_t y) { shiftRow(rows.row(y), rowSamples, samples.bytes, bits); });
    return frame;
}

FrameHandle convertTo8Bit(FrameHandle frame) {
    const DataTypeHandle type = videoType(frame);
    if (getBitDepth(type) == 8)
        raise("Frame is already 8-bit.");
    return scaledTo8Bit(frame, *type, 0);
}

FrameHandle reduceTo8Bit(FrameHandle frame) {
    const DataTypeHandle type = videoType(frame);
    const std::uint32_t depth = getBitDepth(type);
    // The depth of RGB48 and BGR48 is 48, so they are rejected here although their samples have 16
    // bits.
    if (depth < 9 || depth > 16)
        raise(text("Can't reduce samples of ", depth, " bits to 8 bits."));
    // Moves the highest used bit to the top of the 16 bits. For 12 bits the shift is 4, and the
    // maximum of 4095 becomes 65520.
    return scaledTo8Bit(frame, *type, 16 - depth);
}

FrameHandle convertTo16Bit(FrameHandle frame, Widening widening) {
    const DataTypeHandle type = videoType(frame);
    const VideoFormat format = getVideoFormat(type);
    if (getBitDepth(type) >= 9 && getBitDepth(type) <= 16)
        raise("Frame is already 16-bit.");
    const Samples samples = samplesOf(*type);
    // Monochrome or YUV samples of 17 to 32 bits.
    if (samples.bytes == 4)
        raiseUnsupportedScaling("32s16u", samples.perPixel);
    // Only RGB48 and BGR48 get here, because their depth of 48 passes the first check.
    if (samples.bytes == 2)
        raiseUnsupportedScaling("16u16u", samples.perPixel);
    // What remains to be rejected are unknown layouts, with 0 bytes, and the 32-bit color formats
    // with their four samples.
    if (samples.bytes != 1 || samples.perPixel == 4)
        raise(text("Can't convert ", type->toString(), " to 16 bits."));
    const PixelRows in = pixelRows(frame, samples.perPixel);
    const std::size_t rowSamples = std::size_t(getWidth(type)) * samples.perPixel;

    const DataTypeHandle resultType = type->clone();
    const bool rgb = samples.perPixel == 3;
    setBitDepth(*resultType, rgb ? 48 : 16);
    // Two bytes per sample: a row of 640 RGB24 pixels has 1920 samples and becomes 3840 bytes.
    setStride(*resultType, static_cast<std::uint32_t>(2 * rowSamples));
    if (rgb)
        setVideoFormat(*resultType, format == VideoFormat::Rgb24 ? VideoFormat::Rgb48 : VideoFormat::Bgr48);
    const FrameHandle result = frame->createWithDataType(resultType, 0, defaultAllocator);
    const PixelRows out = pixelRows(result, 2 * samples.perPixel);
    forEachRow(getHeight(type), 2 * rowSamples, [&](std::size_t y) {
        widen8To16(in.row(y), out.row(y), rowSamples, widening == Widening::FullRange);
    });
    return result;
}

FrameHandle convertRgb48ToRgb24(FrameHandle frame, BufferAllocator allocator) {
    const DataTypeHandle type = videoType(frame);
    const VideoFormat format = getVideoFormat(type);
    if (format != VideoFormat::Rgb48 && format != VideoFormat::Bgr48)
        raiseUnsupportedFormat(format);
    const PixelRows in = pixelRows(frame, 6);
    const std::size_t width = getWidth(type);

    const DataTypeHandle resultType = type->clone();
    setVideoFormat(*resultType, VideoFormat::Rgb24);
    setBitDepth(*resultType, 24);
    setStride(*resultType, static_cast<std::uint32_t>(3 * width));
    // The buffer's size comes from the result's type, so format, depth and stride have to be set
    // before. The new frame keeps the timestamp and the number of the old one.
    const FrameHandle result = Frame::create(resultType, allocator(resultType->getSize(true)),
                                             frame->getTimestamp(), frame->getFrameNumber());
    const PixelRows out = pixelRows(result, 3);
    forEachRow(getHeight(type), 3 * width, [&](std::size_t y) {
        scale16To8(in.row(y), out.row(y), 3 * width, 0);
        // After the scaling, the row still has blue first. The channels are then exchanged in
        // place, so the result is RGB24 for both input formats.
        if (format == VideoFormat::Bgr48)
            exchangeRedBlue(out.row(y), out.row(y), width, 3);
    });
    return result;
}

FrameHandle swapRedBlue(FrameHandle frame) {
    const DataTypeHandle type = videoType(frame);
    const VideoFormat format = getVideoFormat(type);
    if (format != VideoFormat::Bgr24 && format != VideoFormat::Bgr32)
        raiseUnsupportedFormat(format);
    const std::uint32_t pixelBytes = format == VideoFormat::Bgr24 ? 3 : 4;
    const PixelRows in = pixelRows(frame, pixelBytes);

    const DataTypeHandle resultType = type->clone();
    setVideoFormat(*resultType, pixelBytes == 3 ? VideoFormat::Rgb24 : VideoFormat::Rgb32);
    // The size of the old type fits, because the exchange changes neither the pixel size nor the
    // stride. The frame number starts again at 0.
    const FrameHandle result =
        Frame::create(resultType, Buffer::create(type->getSize(true)), Timestamp::now(), 0);
    const PixelRows out = pixelRows(result, pixelBytes);
    const std::size_t width = getWidth(type);
    forEachRow(getHeight(type), width * pixelBytes,
               [&](std::size_t y) { exchangeRedBlue(in.row(y), out.row(y), width, pixelBytes); });
    return result;
}

ImageSize imageSize(DataTypeHandle type) {
    return {static_cast<std::int32_t>(getWidth(type)), static_cast<std::int32_t>(getHeight(type))};
}

} // namespace Common::VideoProcessor
