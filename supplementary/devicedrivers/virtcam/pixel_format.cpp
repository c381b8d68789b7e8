/*
 * Turns the pixel format number of a camera's configuration into a memory layout, checks such a
 * layout and describes it to the host. The table is indexed by that number, so the order of its
 * rows must match the numbering in the configuration. Its last two rows are only templates, whose
 * sizes come from the configuration. Those numbers are copied unchecked, so a layout has to pass
 * `isPossible` before frames can rely on it.
 */
#include "supplementary/devicedrivers/virtcam/pixel_format.h"

#include "common/system/text.h"

namespace VirtualCamera {

namespace {

using Common::VideoFormat;
constexpr auto gray = StreamingDeviceInfo::Monochrome;
constexpr auto rgb = StreamingDeviceInfo::Rgb;
constexpr auto raw = StreamingDeviceInfo::ColorRaw;

// clang-format off
constexpr PixelFormat formats[pixelFormatCount] = {
    // name                    model bytes red, green, blue        depth
    {"8-bit Grayscale",        gray, 1, {}, {}, {}, 8, {}},
    {"16-bit Grayscale",       gray, 2, {}, {}, {}, 16, {}},
    {"24-bit RGB",             rgb,  3, {8, 16}, {8, 8}, {8, 0}, 0, {}},
    {"24-bit BGR",             rgb,  3, {8, 0}, {8, 8}, {8, 16}, 0, {}},
    {"32-bit RGB",             rgb,  4, {8, 16}, {8, 8}, {8, 0}, 0, {}},
    {"32-bit BGR",             rgb,  4, {8, 0}, {8, 8}, {8, 16}, 0, {}},
    {"RGB 5551",               rgb,  2, {5, 10}, {5, 5}, {5, 0}, 0, {}},
    {"RGB 565",                rgb,  2, {5, 11}, {6, 5}, {5, 0}, 0, {}},
    {"Bayer Color",            raw,  1, {}, {}, {}, 8, VideoFormat::BayerGbrg},
    {"16-bit YUV Color",       raw,  2, {}, {}, {}, 8, VideoFormat::Yuv422},
    {"30-bit RGB (10-10-10)",  rgb,  4, {10, 20}, {10, 10}, {10, 0}, 32, VideoFormat::Bgr30},
    {"48-bit RGB (16-16-16)",  rgb,  6, {16, 32}, {16, 16}, {16, 0}, 48, VideoFormat::Bgr48},
    {"RGB XYZ",                rgb,  0, {}, {}, {}, 0, {}},
    {"N-bit Grayscale",        gray, 0, {}, {}, {}, 0, {}},
};
// clang-format on

} // namespace

// The index isn't checked here, so callers must keep it between 0 and `pixelFormatCount` - 1.
const char* pixelFormatName(int index) {
    return formats[index].name;
}

PixelFormat pixelFormatOf(const CameraConfig& config) {
    const int index = config.pixelFormat;
    PixelFormat format = formats[index >= 0 && index < pixelFormatCount ? index : defaultPixelFormat];
    // The table has 0 bytes per pixel for these two formats, which `isPossible` rejects, so they
    // depend on the numbers from the configuration.
    if (index == RgbOfAnyLayout || index == GrayOfAnyDepth)
        format.bytesPerPixel = config.bytesPerPixel;
    if (index == RgbOfAnyLayout) {
        format.red = {config.redBits, config.redStart};
        format.green = {config.greenBits, config.greenStart};
        format.blue = {config.blueBits, config.blueStart};
    }
    if (index == GrayOfAnyDepth)
        format.bitDepth = config.grayBits;
    return format;
}

bool isPossible(const PixelFormat& format) {
    if (format.bytesPerPixel < 1 || format.bytesPerPixel > maxBytesPerPixel)
        return false;
    const int pixelBits = 8 * format.bytesPerPixel;
    const auto fits = [=](int bits, int start) {
        // Comparing `start` with a difference avoids the sum of `start` and `bits`, which could
        // overflow for huge entries. Red in "RGB 565" has 5 bits from bit 11 and just fits, as 11
        // <= 16 - 5.
        return bits >= 0 && bits <= pixelBits && start >= 0 && start <= pixelBits - bits;
    };
    // Hosts derive the size of gray pixels only from `bitDepth`.
    if (format.model == gray && format.bytesPerPixel != (format.bitDepth + 7) / 8)
        return false;
    // Channels that a format doesn't use have 0 bits at position 0 and pass. Gray with 12 bits
    // gets this far only with (12 + 7) / 8 = 2 bytes.
    return fits(format.red.bits, format.red.start) && fits(format.green.bits, format.green.start) &&
           fits(format.blue.bits, format.blue.start) && fits(format.bitDepth, 0);
}

void FrameFormat::describe(StreamingDeviceInfo& info) const {
    info.dataKind = StreamingDeviceInfo::Video;
    Common::toWide(pixels.name, info.description, std::size(info.description));
    info.colorModel = pixels.model;
    info.width = width;
    info.height = height;
    info.bytesPerPixel = pixels.bytesPerPixel;
    info.frameSize = static_cast<std::uint32_t>(size());
    info.bitsPerPixel = pixels.bitDepth;
    if (pixels.model == rgb) {
        info.redBits = pixels.red.bits;
        info.greenBits = pixels.green.bits;
        info.blueBits = pixels.blue.bits;
        info.redShift = pixels.red.start;
        info.greenShift = pixels.green.start;
        info.blueShift = pixels.blue.start;
    }
    // For formats without this value, both members of `info` keep what the caller put there.
    if (pixels.videoFormat) {
        info.extensionTag = StreamingDeviceInfo::validExtension;
        info.videoFormat = static_cast<std::uint32_t>(*pixels.videoFormat);
    }
}

} // namespace VirtualCamera
