#pragma once

#include "common/bastra/list.h"
#include "common/bastra/string.h"

#include <cstdint>

namespace Common {

/// The numbers are stored in recordings and settings. The colour named first lies lowest.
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
    /// A plane of Y, then one of interleaved Cb, Cr pairs. Mind that the displayed names of this
    /// and the next one are the other way round.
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
/// Whether a frame of this format and depth (0: any) holds plain colour pixels.
bool isRgbFormat(VideoFormat format, unsigned bitDepth);
/// The formats whose text form has no bit depth.
bool isRgbFamily(VideoFormat format);
/// Bits a pixel where the format fixes them for image sizes, else 0: the type's BitDepth holds.
unsigned fixedBitsPerPixel(VideoFormat format);
/// Whole bytes that a sample of this depth takes.
constexpr std::uint32_t bytesPerSample(std::uint32_t bitDepth) {
    return bitDepth / 8 + (bitDepth % 8 != 0);
}
std::uint32_t bytesPerPixel(VideoFormat format, std::uint32_t bitDepth);

/// The display name first, then the other names under which the format is parsed.
Bastra::List<Bastra::String> videoFormatNames(VideoFormat format);
Bastra::String videoFormatToString(VideoFormat format);
Bastra::List<Bastra::String> videoFormatNameList();
VideoFormat videoFormatFromString(const char* name);

} // namespace Common
