/*
 * Converts frames in up to two stages. For color output, Bayer mosaics are first turned into
 * colors and monochrome samples are brought to 8 or 16 bits. `convertPixels` then writes the
 * channels in the order and size of the target. `toColor` picks one half of its template arguments
 * from the source format, and `convertPixelsTo` the other half from the depth of the result, so
 * the pixel loop has no formats to compare. The result may be the input frame itself, so callers
 * can't treat it as a copy of their own.
 */
#include "software/file_export_filters/common_qt/image_conversion.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bayer_to_rgb.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/convert_to_format.h"
#include "common/video_processor/pixel_rows.h"

#include <cstring>

namespace ImageConversion {

using Common::FrameHandle;
using Common::VideoFormat;
using Common::VideoProcessor::PixelRows;

namespace {

[[noreturn]] void raiseUnsupportedFormat(VideoFormat format) {
    Common::raise(Common::text("Unsupported video format \"", Common::videoFormatToString(format), "\"."));
}
[[noreturn]] void raiseUnsupportedType(const FrameHandle& frame) {
    Common::raise(Common::text("Unsupported data type \"", frame->getDataType()->toString(), "\"."));
}

/// Creates a frame for the result of a conversion. Its rows have no padding.
FrameHandle createLike(const FrameHandle& source, VideoFormat format, unsigned bitsPerPixel) {
    // The type is cloned because the source frame keeps its own, which must go on describing the
    // old pixels.
    const Common::DataTypeHandle type = source->getDataType()->clone();
    Common::setVideoFormat(type, format);
    Common::setBitDepth(*type, bitsPerPixel);
    // The depth must be a multiple of 8: 640 pixels with 48 bits give rows of 3840 bytes.
    Common::setStride(*type, Common::getWidth(type) * (bitsPerPixel / 8));
    return source->createWithDataType(type, 0, Common::defaultAllocator);
}

/// Reads a sample from any address, because the rows from a camera or a file may begin at odd ones.
template <typename Sample>
Sample load(const std::uint8_t* address) {
    Sample sample;
    std::memcpy(&sample, address, sizeof sample);
    return sample;
}

// Shrinking from 16 to 8 bits divides by about 257, so that white stays white: 65535 - 255 + 128 =
// 65408, and 65408 >> 8 = 255. Without the subtraction, 65535 would give 256, which becomes 0 in a
// byte. Samples that grow or keep their size pass unchanged.
template <typename Out, typename In>
Out convertSample(In sample) {
    if constexpr (sizeof(In) > sizeof(Out))
        return static_cast<Out>((sample - (sample >> 8) + 128) >> 8);
    else
        return sample;
}

/// Copies pixels to a frame with other channels or samples. A single channel is used for all three colors.
template <typename In, int inChannels, typename Out, int outChannels>
void convertPixels(const FrameHandle& input, const FrameHandle& output, bool exchangeRedBlue) {
    const PixelRows in = Common::VideoProcessor::pixelRows(input, sizeof(In) * inChannels);
    const PixelRows out = Common::VideoProcessor::pixelRows(output, sizeof(Out) * outChannels);
    const std::uint32_t width = Common::getWidth(input->getDataType());
    const std::uint32_t height = Common::getHeight(input->getDataType());
    // These are byte offsets in a source pixel. With one channel all of them are 0, so the gray
    // sample is read three times. For 8-bit BGR input and RGB output, `first` is 2, `second` is 1
    // and `third` is 0.
    const std::size_t second = inChannels == 1 ? 0 : sizeof(In), last = 2 * second;
    const std::size_t first = exchangeRedBlue ? last : 0, third = exchangeRedBlue ? 0 : last;

    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint8_t* source = in.row(y);
        auto* target = reinterpret_cast<Out*>(out.row(y));
        for (std::uint32_t x = 0; x < width; ++x) {
            target[0] = convertSample<Out>(load<In>(source + first));
            target[1] = convertSample<Out>(load<In>(source + second));
            target[2] = convertSample<Out>(load<In>(source + third));
            // Indexing by bytes works for the fourth channel because four channels are only used
            // with 8-bit samples here.
            if constexpr (outChannels == 4)
                target[3] = inChannels == 4 ? source[3] : 0;
            source += sizeof(In) * inChannels;
            target += outChannels;
        }
    }
}

// Chooses the output type by the depth that `createLike` has set. The default case means 48 bits,
// since `formatOf` has refused other depths before a result exists.
template <typename In, int inChannels>
void convertPixelsTo(const FrameHandle& input, const FrameHandle& output, bool exchangeRedBlue) {
    switch (Common::getBitDepth(output->getDataType())) {
    case 24:
        return convertPixels<In, inChannels, std::uint8_t, 3>(input, output, exchangeRedBlue);
    case 32:
        return convertPixels<In, inChannels, std::uint8_t, 4>(input, output, exchangeRedBlue);
    default:
        return convertPixels<In, inChannels, std::uint16_t, 3>(input, output, exchangeRedBlue);
    }
}

// Puts each sample into a 16-bit word, `shift` bits up: a 12-bit 4095 with a shift of 4 becomes
// 65520. Depth and shift together must not exceed 16, or the cast drops the top bits. The result
// is labeled monochrome even if the samples came from a mosaic.
template <typename In>
FrameHandle widenTo16(const FrameHandle& frame, unsigned shift) {
    const FrameHandle result = createLike(frame, VideoFormat::Monochrome, 16);
    const PixelRows in = Common::VideoProcessor::pixelRows(frame, sizeof(In));
    const PixelRows out = Common::VideoProcessor::pixelRows(result, 2);
    const std::uint32_t width = Common::getWidth(frame->getDataType());
    const std::uint32_t height = Common::getHeight(frame->getDataType());
    for (std::uint32_t y = 0; y < height; ++y) {
        const std::uint8_t* source = in.row(y);
        auto* target = reinterpret_cast<std::uint16_t*>(out.row(y));
        for (std::uint32_t x = 0; x < width; ++x)
            target[x] = static_cast<std::uint16_t>(load<In>(source + x * sizeof(In)) << shift);
    }
    return result;
}

VideoFormat formatOf(unsigned bitsPerPixel, bool blueFirst) {
    switch (bitsPerPixel) {
    case 24:
        return blueFirst ? VideoFormat::Bgr24 : VideoFormat::Rgb24;
    case 32:
        return blueFirst ? VideoFormat::Bgr32 : VideoFormat::Rgb32;
    case 48:
        return blueFirst ? VideoFormat::Bgr48 : VideoFormat::Rgb48;
    default:
        Common::raise(Common::text("Unsupported output bit depth \"", bitsPerPixel, "\"."));
    }
}

} // namespace

// The comparisons depend on the order of the enumerators: formats from RGB24 to BGR32 are
// converted, later ones are refused, and earlier ones count as one sample per pixel. Among the
// latter, an 8-bit frame keeps its format, so a mosaic is still labeled as one.
FrameHandle toGray8(const FrameHandle& frame) {
    const VideoFormat format = Common::getVideoFormat(frame->getDataType());
    if (format >= VideoFormat::Rgb24 && format <= VideoFormat::Bgr32)
        return Common::VideoProcessor::convertToFormat(frame, VideoFormat::Monochrome);
    if (format > VideoFormat::Bgr32)
        raiseUnsupportedFormat(format);
    const std::uint32_t depth = Common::getBitDepth(frame->getDataType());
    if (depth < 8 || depth > 16)
        raiseUnsupportedType(frame);
    return depth == 8 ? frame : Common::VideoProcessor::reduceTo8Bit(frame);
}

FrameHandle toGray16(const FrameHandle& frame, bool fill) {
    const bool isGray = Common::getVideoFormat(frame->getDataType()) <= VideoFormat::BayerBggr;
    const FrameHandle gray = isGray ? frame : toGray8(frame);
    // Color has gone through `toGray8`, so the depth must be taken from `gray`, not from `frame`.
    const std::uint32_t depth = Common::getBitDepth(gray->getDataType());
    if (depth < 8 || depth > 16)
        raiseUnsupportedType(gray);
    // 8-bit samples need wider words in either case: 200 becomes 51200 with `fill`, and stays 200
    // without it.
    if (depth == 8)
        return widenTo16<std::uint8_t>(gray, fill ? 8 : 0);
    // Samples with 9 to 15 bits are already read as 16-bit words, so a copy is only needed to
    // shift them.
    return fill && depth < 16 ? widenTo16<std::uint16_t>(gray, 16 - depth) : gray;
}

FrameHandle toColor(const FrameHandle& frame, unsigned bitsPerPixel, VideoFormat order) {
    const VideoFormat target = formatOf(bitsPerPixel, order == VideoFormat::Bgr24);
    FrameHandle source = frame;
    VideoFormat format = Common::getVideoFormat(source->getDataType());
    if (Common::isBayerFormat(format)) {
        // Mosaics with 8 bits don't contain more than 8 bits per color.
        const bool deep = Common::getBitDepth(source->getDataType()) > 8;
        // An 8-bit mosaic becomes 24-bit color even for 48-bit output, and `convertPixels` widens
        // it later. The format is read again afterwards, because it decides whether any work is
        // left.
        source = Common::VideoProcessor::convertBayerToRgb(deep ? bitsPerPixel : 24, source, true, true,
                                                           nullptr, Common::defaultAllocator);
        format = Common::getVideoFormat(source->getDataType());
    }
    if (format == target)
        return source;

    const bool isBlueFirst =
        format == VideoFormat::Bgr24 || format == VideoFormat::Bgr32 || format == VideoFormat::Bgr48;
    // Red and blue are only exchanged if the two orders differ. BGR input for a BGR file is copied
    // straight, even if the depth changes.
    const bool exchange = isBlueFirst != (order == VideoFormat::Bgr24);
    // The sample size must match the type in the switch below: 16 bits for 48-bit color, otherwise
    // 8. Without filling, a 12-bit 4095 stays 4095 in each color.
    if (format == VideoFormat::Monochrome)
        source = bitsPerPixel == 48 ? toGray16(source, false) : toGray8(source);
    const FrameHandle result = createLike(source, target, bitsPerPixel);
    switch (format) {
    case VideoFormat::Monochrome:
        if (bitsPerPixel == 48)
            convertPixelsTo<std::uint16_t, 1>(source, result, false);
        else
            convertPixelsTo<std::uint8_t, 1>(source, result, false);
        break;
    case VideoFormat::Rgb24:
    case VideoFormat::Bgr24:
        convertPixelsTo<std::uint8_t, 3>(source, result, exchange);
        break;
    case VideoFormat::Rgb32:
    case VideoFormat::Bgr32:
        convertPixelsTo<std::uint8_t, 4>(source, result, exchange);
        break;
    case VideoFormat::Rgb48:
    case VideoFormat::Bgr48:
        convertPixelsTo<std::uint16_t, 3>(source, result, exchange);
        break;
    default:
        raiseUnsupportedFormat(format);
    }
    return result;
}

} // namespace ImageConversion
