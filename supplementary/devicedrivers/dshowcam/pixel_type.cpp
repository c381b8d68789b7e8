#include "supplementary/devicedrivers/dshowcam/pixel_type.h"

namespace DirectShow {

using Common::VideoFormat;

namespace {

constexpr auto gray = StreamingDeviceInfo::Monochrome;
constexpr auto rgb = StreamingDeviceInfo::Rgb;
constexpr auto raw = StreamingDeviceInfo::ColorRaw;

} // namespace

// clang-format off
const std::array<PixelType, 10> pixelTypes{{
    // name                   pixels                model bytes depth bits, shifts              format
    {"24-bit RGB (888)",      AV_PIX_FMT_BGR24,     rgb,  3, 8,  {8, 8, 8}, {16, 8, 0}, VideoFormat::Bgr24, true},
    {"32-bit RGB (888A)",     AV_PIX_FMT_RGB0,      rgb,  4, 8,  {8, 8, 8}, {0, 8, 16}, VideoFormat::Rgb32, true},
    {"16-bit RGB (565)",      AV_PIX_FMT_RGB565LE,  rgb,  2, 8,  {5, 6, 5}, {11, 5, 0}, VideoFormat::Monochrome, false},
    {"16-bit RGB (5551)",     AV_PIX_FMT_RGB555LE,  rgb,  2, 8,  {5, 5, 5}, {10, 5, 0}, VideoFormat::Monochrome, false},
    {"16-bit YUV",            AV_PIX_FMT_UYVY422,   raw,  2, 8,  {},        {},         VideoFormat::CbYCr422Bt601, true},
    {"8-bit Monochrome",      AV_PIX_FMT_GRAY8,     gray, 1, 8,  {},        {},         VideoFormat::Monochrome, true},
    {"10-bit Monochrome",     AV_PIX_FMT_GRAY10LE,  gray, 2, 10, {},        {},         VideoFormat::Monochrome, false},
    {"12-bit Monochrome",     AV_PIX_FMT_GRAY12LE,  gray, 2, 12, {},        {},         VideoFormat::Monochrome, false},
    {"14-bit Monochrome",     AV_PIX_FMT_GRAY14LE,  gray, 2, 14, {},        {},         VideoFormat::Monochrome, false},
    {"16-bit Monochrome",     AV_PIX_FMT_GRAY16LE,  gray, 2, 16, {},        {},         VideoFormat::Monochrome, false},
}};
// clang-format on

const PixelType& pixelTypeAt(std::int32_t index) {
    return pixelTypes[std::size_t(index) < pixelTypes.size() ? index : 0];
}

void FrameFormat::describe(StreamingDeviceInfo& info) const {
    info.dataKind = StreamingDeviceInfo::Video;
    info.frameSize = static_cast<std::uint32_t>(size());
    info.colorModel = type->model;
    info.width = width;
    info.height = height;
    info.bytesPerPixel = type->bytesPerPixel;
    info.bitsPerPixel = type->bitDepth;
    info.redBits = type->bits[0];
    info.greenBits = type->bits[1];
    info.blueBits = type->bits[2];
    info.redShift = type->shifts[0];
    info.greenShift = type->shifts[1];
    info.blueShift = type->shifts[2];
    info.extensionTag = StreamingDeviceInfo::validExtension;
    info.videoFormat = static_cast<std::uint32_t>(type->videoFormat);
    info.packType = 0;
}

} // namespace DirectShow
