#pragma once

#include "common/bastra/list.h"
#include "common/bastra/string.h"

#include <cstdint>

namespace Common {

/// The numbers are stored in recordings and settings. The first color in the name has the lowest address.
enum class VideoFormat : std::uint32_t {
    Monochrome = 0,
    BayerGrbg = 1,
    BayerGbrg = 2,
    BayerRggb = 3,
    BayerBggr = 4,
    Rgb24 = 5,
    Bgr24 = 6,
    Rgb32 = 7,
    Bgr32 = 8,
    YCbCr422Bt601 = 9,
    CbYCr422Bt601 = 10,
    Rgb48 = 11,
    Bgr48 = 12,
    YCbCr422Bt709 = 13,
    CbYCr422Bt709 = 14,
    Yuv422 = 15,
    Uyv422 = 16,
    /// A plane of Y, followed by a plane of alternating Cb and Cr. The displayed names of this format and the
    /// next one are swapped.
    Yuv420SemiPlanar = 17,
    /// A plane of Y, one of U, one of V.
    Yuv420Planar = 18,
    Argb = 19,
    Abgr = 20,
    Rgb30 = 21,
    Bgr30 = 22,
};
inline constexpr std::uint32_t videoFormatCount = 23;

bool isBayerFormat(VideoFormat format);
bool isYuv422Format(VideoFormat format);
/// Returns true for RGB formats with this bit depth. A depth of 0 matches all of them.
bool isRgbFormat(VideoFormat format, unsigned bitDepth);
/// Returns true for the formats that are displayed without a bit depth.
bool isRgbFamily(VideoFormat format);
/// Returns the number of bits per pixel that determines the size of an image, or 0 if it depends on the bit
/// depth of the data type.
unsigned fixedBitsPerPixel(VideoFormat format);
/// Returns the number of bytes that a sample with this bit depth needs.
constexpr std::uint32_t bytesPerSample(std::uint32_t bitDepth) {
    return bitDepth / 8 + (bitDepth % 8 != 0);
}
std::uint32_t bytesPerPixel(VideoFormat format, std::uint32_t bitDepth);

/// Returns the displayed name, followed by the other names that `videoFormatFromString` accepts.
Bastra::List<Bastra::String> videoFormatNames(VideoFormat format);
Bastra::String videoFormatToString(VideoFormat format);
Bastra::List<Bastra::String> videoFormatNameList();
VideoFormat videoFormatFromString(const char* name);

} // namespace Common
