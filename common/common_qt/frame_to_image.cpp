/*
 * Turns video frames of various formats into images that Qt can draw. A view can first call
 * convertForDisplay, which unpacks the samples and converts the colors where Qt has no matching
 * format; frameToImage then wraps the pixels in a QImage. Both rely on imageFormat to decide what
 * Qt can read, and both throw if a format isn't supported.
 */
#include "common/common_qt/frame_to_image.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/bayer_to_rgb.h"
#include "common/video_processor/bit_depth.h"
#include "common/video_processor/convert_to_format.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/unpack.h"
#include "common/video_processor/yuv_422.h"

#include <boost/make_shared.hpp>

namespace CommonQt {

using namespace Common;

namespace {

// Bayer formats count as gray because each pixel holds a single sample.
bool isGray(VideoFormat format) {
    return format == VideoFormat::Monochrome || isBayerFormat(format);
}

/// Returns Qt's format for the frame after its samples have been reduced to 8 bits, or an invalid format if
/// there is none. If a pixel is a single number, the names of Qt's formats begin with the color in the
/// highest bits.
QImage::Format imageFormat(const DataType& type) {
    switch (getVideoFormat(type)) {
    case VideoFormat::Rgb24:
        return QImage::Format_RGB888;
    case VideoFormat::Bgr24:
        return QImage::Format_BGR888;
    case VideoFormat::Rgb32:
        return QImage::Format_RGBX8888;
    case VideoFormat::Rgb30:
        return QImage::Format_BGR30;
    default:
        // Depths above 8 are accepted too, because frameToImage reduces such samples before it
        // uses the format.
        const std::uint32_t depth = getBitDepth(type);
        return isGray(getVideoFormat(type)) && depth >= 8 && depth <= 16 ? QImage::Format_Grayscale8
                                                                         : QImage::Format_Invalid;
    }
}

boost::shared_ptr<QImage> imageOn(FrameHandle frame, QImage::Format format) {
    const DataTypeHandle type = frame->getDataType();
    // For example, Format_Grayscale8 has 8 bits and so 1 byte, and Format_RGB888 has 24 bits and
    // so 3 bytes.
    const auto bytesPerPixel = static_cast<std::uint32_t>(QImage::toPixelFormat(format).bitsPerPixel() / 8);
    const VideoProcessor::PixelRows rows = VideoProcessor::pixelRows(frame, bytesPerPixel);
    // The pointer to const selects the constructor that treats the pixels as read-only, so a write
    // to the image detaches it from the frame first.
    const std::uint8_t* first = rows.first;
    // The image doesn't own its pixels. The handle on the heap keeps the frame alive until the
    // cleanup function deletes it, when the last image that shares the pixels is gone.
    return boost::make_shared<QImage>(
        first, static_cast<int>(getWidth(type)), static_cast<int>(getHeight(type)),
        static_cast<int>(rows.stride), format, [](void* kept) { delete static_cast<FrameHandle*>(kept); },
        new FrameHandle(frame));
}

} // namespace

FrameHandle plainFrame(FrameHandle frame) {
    if (!frame)
        raiseUnlogged("No Video Available");
    if (frame->getDataType()->getType() != DataType::Type::Video)
        raiseNotSupported(*frame->getDataType());
    return VideoProcessor::unpack(frame);
}

void raiseNotSupported(const DataType& type) {
    if (type.getType() != DataType::Type::Video)
        raiseUnlogged(text("Type \"", DataType::typeName(type.getType()).c_str(), "\" Not Supported"));
    const std::uint32_t depth = getBitDepth(type);
    raiseUnlogged(text("\"", videoFormatToString(getVideoFormat(type)).c_str(),
                       depth ? text(" ", depth, "-bit") : "", "\" Not Supported"));
}

FrameHandle convertForDisplay(FrameHandle frame) {
    frame = plainFrame(frame);
    const DataType& type = *frame->getDataType();
    const VideoFormat format = getVideoFormat(type);
    // Has to precede the check of imageFormat, which would accept a Bayer frame of 8 to 16 bits as
    // gray.
    if (isBayerFormat(format))
        return VideoProcessor::convertBayerToRgb(24, frame, true, false, nullptr, defaultAllocator);
    // A 12-bit monochrome frame passes unchanged too, and frameToImage reduces it later.
    if (imageFormat(type) != QImage::Format_Invalid)
        return frame;
    if (isYuv422Format(format))
        return VideoProcessor::convertYuvToRgb(frame);
    if (format == VideoFormat::Rgb48)
        return VideoProcessor::convertRgb48ToRgb24(frame);
    if (format == VideoFormat::Yuv420Planar)
        return VideoProcessor::convertToFormat(frame, VideoFormat::Rgb24);
    raiseNotSupported(type);
}

boost::shared_ptr<QImage> frameToImage(FrameHandle frame) {
    if (!frame)
        return {};
    frame = VideoProcessor::unpack(frame);
    const DataType& type = *frame->getDataType();
    const QImage::Format format = imageFormat(type);
    if (format == QImage::Format_Invalid)
        raiseUnlogged(text("Video format \"", videoFormatToString(getVideoFormat(type)).c_str(),
                           isGray(getVideoFormat(type)) ? text(" ", getBitDepth(type), "-bit") : "",
                           "\" is not supported."));
    // Only gray frames are reduced: a 12-bit one is, but Rgb30 keeps its 10 bits per color,
    // because Format_BGR30 can hold them.
    const bool isDeep = format == QImage::Format_Grayscale8 && getBitDepth(type) > 8;
    return imageOn(isDeep ? VideoProcessor::reduceTo8Bit(frame) : frame, format);
}

} // namespace CommonQt
