/*
 * Computes how many bytes a picture takes and fills in the description of the stream for the host.
 * The calculations rest on bitsOfPixel(), which treats packed and unpacked pixels differently:
 * size() multiplies it by the dimensions, and missedWidthMultiple() derives the rule for the width
 * from it.
 */
#include "supplementary/devicedrivers/genicam/driver/frame_format.h"

#include "common/system/text.h"

using Common::VideoFormat;

std::uint32_t FrameFormat::bitsOfPixel() const {
    if (isPacked())
        return pixels.packing == Common::PackType::Pixel10To12 ? 12 : pixels.bitDepth;
    return 8 * Common::bytesPerPixel(pixels.format, pixels.bitDepth);
}

std::uint64_t FrameFormat::size() const {
    // Multiplies in 64 bits, because 65536 x 65536 pixels would wrap to 0 in 32 bits. 640 x 480
    // pixels of 12 bits give 460800 bytes.
    return std::uint64_t(width) * height * bitsOfPixel() / 8;
}

std::uint32_t FrameFormat::missedWidthMultiple() const {
    // Two 12-bit pixels fill 3 bytes, and four 10-bit pixels fill 5. A packed 10-bit width of 642
    // leaves a remainder of 2, so the result is 4.
    const std::uint32_t multiple = bitsOfPixel() == 12 ? 2 : 4;
    return isPacked() && width % multiple != 0 ? multiple : 0;
}

void FrameFormat::describe(StreamingDeviceInfo& info) const {
    const auto describeAs = [&](StreamingDeviceInfo::Kind kind, const char* description) {
        info.dataKind = kind;
        Common::toWide(description, info.description, std::size(info.description));
    };
    // Clears the fields that the branches below leave out, such as the viewer module.
    info = {};
    info.size = StreamingDeviceInfo::blockSize;
    info.frameSize = std::uint32_t(size());
    info.width = width;
    info.height = height;
    info.bytesPerPixel = isPacked() ? pixels.bitDepth : bitsOfPixel() / 8;
    info.extensionTag = StreamingDeviceInfo::validExtension;
    info.videoFormat = std::uint32_t(pixels.format);
    info.packType = std::uint32_t(pixels.packing);

    const bool isRgb = pixels.format == VideoFormat::Rgb24;
    if (isRgb || pixels.format == VideoFormat::Bgr24) {
        describeAs(StreamingDeviceInfo::Video, isRgb ? "24-bit RGB" : "24-bit BGR");
        info.colorModel = StreamingDeviceInfo::Rgb;
        info.redBits = info.greenBits = info.blueBits = 8;
        // Hosts that support `videoFormat` ignore these values.
        info.redShift = isRgb ? 16 : 0;
        info.greenShift = 8;
        info.blueShift = isRgb ? 0 : 16;
        return;
    }
    info.bitsPerPixel = pixels.bitDepth;
    if (Common::isYuv422Format(pixels.format)) {
        describeAs(StreamingDeviceInfo::Video, "16-bit YUV");
        info.colorModel = StreamingDeviceInfo::ColorRaw;
    } else if (isPacked()) {
        describeAs(StreamingDeviceInfo::PackedVideo, packedVideoDescription);
        Common::toWide("PlainViewerFilter.dll", info.viewerModule, std::size(info.viewerModule));
    } else {
        describeAs(StreamingDeviceInfo::Video, "");
    }
}
