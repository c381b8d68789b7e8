/*
 * Converts a Bayer frame to a new color frame in bands of rows. `bayerOutputDataType` checks the
 * input and derives the type of the result, from which `convertBayerToRgb` creates the output
 * frame. A processor for the requested quality then fills that frame. Frames that already have
 * color pixels skip all this and are copied.
 */
#include "common/video_processor/bayer_to_rgb.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bayer_processor.h"
#include "common/video_processor/row_bands.h"

#include <boost/make_shared.hpp>

#include <algorithm>
#include <limits>

namespace Common::VideoProcessor {

namespace {

struct Output {
    std::int32_t bitDepth;
    VideoFormat format;
};
// The supported output depths, each with the only format that it can produce.
constexpr Output outputs[] = {{24, VideoFormat::Rgb24}, {32, VideoFormat::Rgb32}, {48, VideoFormat::Rgb48}};

void checkSize(const char* name, std::uint32_t size) {
    constexpr std::uint32_t minimum = 2;
    if (size < minimum)
        raise(text("Image ", name, " (", size, ") too small for Bayer-to-RGB conversion. Minimum ", name,
                   " is ", minimum));
}

} // namespace

DataTypeHandle bayerOutputDataType(std::int32_t outputBitDepth, DataTypeHandle input,
                                   const std::int32_t* formatOverride) {
    const VideoFormat format = getVideoFormat(input);
    // This comes before the other checks, so the output depth and the image size don't matter for
    // color frames.
    if (isRgbFormat(format, 0))
        return input->clone();
    // A Monochrome frame without an override passes here, but the constructor of the processor
    // rejects it, because `redSample` has no position for that format.
    if (!formatOverride && !isBayerFormat(format) && format != VideoFormat::Monochrome)
        raise("The specified frame is not in a Bayer format");
    const std::uint32_t width = getWidth(input);
    // A Bayer cell is 2 x 2 pixels. `HighBayerProcessor` also relies on this minimum when it
    // subtracts 2 from the width and height.
    checkSize("width", width);
    checkSize("height", getHeight(input));

    const auto output = std::find_if(std::begin(outputs), std::end(outputs),
                                     [&](const Output& known) { return known.bitDepth == outputBitDepth; });
    if (output == std::end(outputs))
        raise(text("Unsupported output bit depth (", outputBitDepth, ") for Bayer-to-RGB conversion"));
    const std::uint32_t bytesPerPixel = outputBitDepth / 8;
    // Keeps the stride below within 32 bits. With 3 bytes per pixel, the greatest width is
    // 1431655765.
    if (width > std::numeric_limits<std::uint32_t>::max() / bytesPerPixel)
        raise(text("Image width (", width, ") too large for Bayer-to-RGB conversion"));
    const DataTypeHandle type = input->clone();
    setBitDepth(*type, outputBitDepth);
    setVideoFormat(*type, output->format);
    // The rows of the result follow each other without padding.
    setStride(*type, bytesPerPixel * width);
    return type;
}

FrameHandle convertBayerToRgb(std::int32_t outputBitDepth, FrameHandle frame, bool highQuality,
                              bool keepBitDepth, const std::int32_t* formatOverride,
                              BufferAllocator allocator) {
    if (!frame)
        raise("Empty frame");
    frame->validate(DataType::Type::Video);
    const DataTypeHandle type = frame->getDataType();
    if (isRgbFormat(getVideoFormat(type), 0))
        return frame->clone(defaultAllocator);
    // This must come before the processor is created, because it rejects sizes and depths that the
    // processor doesn't check.
    const FrameHandle output =
        frame->createWithDataType(bayerOutputDataType(outputBitDepth, type, formatOverride), 0, allocator);

    boost::shared_ptr<Processor> processor;
    if (highQuality)
        processor = boost::make_shared<HighBayerProcessor>(frame, output, formatOverride, keepBitDepth);
    else
        processor = boost::make_shared<LowBayerProcessor>(frame, output, formatOverride, keepBitDepth);
    const std::uint32_t width = getWidth(type), height = getHeight(type);
    // Taking colors from the cell is counted as half the work of interpolating them.
    const std::size_t cost = highQuality ? matrixCost : matrixCost / 2;
    // The limit of `height / 2` leaves two rows per band on average, the height of a Bayer cell.
    // For 5 rows it is 2 bands. As the height is at least 2, the limit is never 0.
    runProcessor(processor, {0, 0, width, height},
                 std::min(bandCount(height, cost * outputBitDepth / 8 * width), height / 2));
    return output;
}

} // namespace Common::VideoProcessor
