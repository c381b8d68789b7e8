#include "supplementary/devicedrivers/genicam/pixel_formats.h"

#include <algorithm>
#include <iterator>

namespace {

using Common::VideoFormat;
using enum Common::VideoFormat;
constexpr auto Lsb = Common::PackType::BitwiseLsb;
constexpr auto Msb = Common::PackType::BitwiseMsb;
constexpr auto In12 = Common::PackType::Pixel10To12;

// clang-format off
constexpr GenicamPixelFormat formats[] = {
    {0x01080001, Monochrome, 8},        // Mono8
    {0x01100003, Monochrome, 10},       // Mono10
    {0x010A0046, Monochrome, 10, Lsb},  // Mono10p
    {0x010C0004, Monochrome, 10, In12}, // Mono10Packed
    {0x01100005, Monochrome, 12},       // Mono12
    {0x010C0047, Monochrome, 12, Lsb},  // Mono12p
    {0x010C0006, Monochrome, 12, Msb},  // Mono12Packed
    {0x01100025, Monochrome, 14},       // Mono14
    {0x01100007, Monochrome, 16},       // Mono16

    {0x01080008, BayerGrbg, 8},         // BayerGR8
    {0x0110000C, BayerGrbg, 10},        // BayerGR10
    {0x010A0056, BayerGrbg, 10, Lsb},   // BayerGR10p
    {0x010C0026, BayerGrbg, 10, In12},  // BayerGR10Packed
    {0x01100010, BayerGrbg, 12},        // BayerGR12
    {0x010C0057, BayerGrbg, 12, Lsb},   // BayerGR12p
    {0x010C002A, BayerGrbg, 12, Msb},   // BayerGR12Packed
    {0x0110002E, BayerGrbg, 16},        // BayerGR16

    {0x0108000A, BayerGbrg, 8},         // BayerGB8
    {0x0110000E, BayerGbrg, 10},        // BayerGB10
    {0x010A0054, BayerGbrg, 10, Lsb},   // BayerGB10p
    {0x010C0028, BayerGbrg, 10, In12},  // BayerGB10Packed
    {0x01100012, BayerGbrg, 12},        // BayerGB12
    {0x010C0055, BayerGbrg, 12, Lsb},   // BayerGB12p
    {0x010C002C, BayerGbrg, 12, Msb},   // BayerGB12Packed
    {0x01100030, BayerGbrg, 16},        // BayerGB16

    {0x01080009, BayerRggb, 8},         // BayerRG8
    {0x0110000D, BayerRggb, 10},        // BayerRG10
    {0x010A0058, BayerRggb, 10, Lsb},   // BayerRG10p
    {0x010C0027, BayerRggb, 10, In12},  // BayerRG10Packed
    {0x01100011, BayerRggb, 12},        // BayerRG12
    {0x010C0059, BayerRggb, 12, Lsb},   // BayerRG12p
    {0x010C002B, BayerRggb, 12, Msb},   // BayerRG12Packed
    {0x0110002F, BayerRggb, 16},        // BayerRG16

    {0x0108000B, BayerBggr, 8},         // BayerBG8
    {0x0110000F, BayerBggr, 10},        // BayerBG10
    {0x010A0052, BayerBggr, 10, Lsb},   // BayerBG10p
    {0x010C0029, BayerBggr, 10, In12},  // BayerBG10Packed
    {0x01100013, BayerBggr, 12},        // BayerBG12
    {0x010C0053, BayerBggr, 12, Lsb},   // BayerBG12p
    {0x010C002D, BayerBggr, 12, Msb},   // BayerBG12Packed
    {0x01100031, BayerBggr, 16},        // BayerBG16

    {0x02180014, Rgb24, 8},             // RGB8Packed
    {0x02180015, Bgr24, 8},             // BGR8Packed
    {0x0210001F, CbYCr422Bt601, 8},     // YUV422Packed
    {0x02100032, YCbCr422Bt601, 8},     // YUV422_YUYV_Packed
};
// clang-format on

} // namespace

const GenicamPixelFormat* findPixelFormat(std::int64_t code) {
    const auto found = std::find_if(std::begin(formats), std::end(formats),
                                    [=](const GenicamPixelFormat& each) { return each.code == code; });
    return found == std::end(formats) ? nullptr : found;
}

QVector<std::int64_t> supportedPixelFormats() {
    QVector<std::int64_t> codes;
    for (const GenicamPixelFormat& format : formats)
        codes.append(format.code);
    return codes;
}
