/*
 * Answers questions about video formats from one constant table, indexed by the numeric value of
 * `VideoFormat`. The family checks return false for a number outside the table, while looking up
 * its names raises an error in `factsOf`. Parsing goes the other way: it searches the names of all
 * rows, and the index of the matching row becomes the format.
 */
#include "common/data/video_format.h"

#include "common/system/raise.h"

#include <array>
#include <string_view>

namespace Common {
namespace {

enum class Family { Gray, Bayer, Yuv422, Yuv420, Rgb };

struct Facts {
    Family family;
    /// Size of a pixel in memory. 0 if it depends on the bit depth of the data type.
    unsigned pixelBits;
    /// The display name first.
    std::array<const char*, 3> names;
};

// The position of a row is the number of its format, so the rows must keep the order of the
// enumeration. For example, `Rgb32` is 7 and finds the eighth row, "RGB32". Unused names are null,
// so loops over them must skip these.
constexpr std::array<Facts, videoFormatCount> formats{{
    {Family::Gray, 0, {"Monochrome"}},
    {Family::Bayer, 0, {"Bayer GRBG"}},
    {Family::Bayer, 0, {"Bayer GBRG"}},
    {Family::Bayer, 0, {"Bayer RGGB"}},
    {Family::Bayer, 0, {"Bayer BGGR"}},
    {Family::Rgb, 24, {"RGB24"}},
    {Family::Rgb, 24, {"BGR24"}},
    {Family::Rgb, 32, {"RGB32"}},
    {Family::Rgb, 32, {"BGR32"}},
    {Family::Yuv422, 0, {"YCbCr 4:2:2 [BT.601]", "YCbCr 4:2:2 [ITU-R Rec. 601]", "YCbCr 4:2:2"}},
    {Family::Yuv422, 0, {"CbYCr 4:2:2 [BT.601]", "CbYCr 4:2:2 [ITU-R Rec. 601]", "CbYCr 4:2:2"}},
    {Family::Rgb, 48, {"RGB48"}},
    {Family::Rgb, 48, {"BGR48"}},
    {Family::Yuv422, 0, {"YCbCr 4:2:2 [BT.709]", "YCbCr 4:2:2 [ITU-R Rec. 709]"}},
    {Family::Yuv422, 0, {"CbYCr 4:2:2 [BT.709]", "CbYCr 4:2:2 [ITU-R Rec. 709]"}},
    {Family::Yuv422, 0, {"YUV 4:2:2"}},
    {Family::Yuv422, 0, {"UYV 4:2:2"}},
    {Family::Yuv420, 0, {"YUV 4:2:0 [YV12]", "YUV 4:2:0 Planar (YV12)"}},
    {Family::Yuv420, 0, {"YUV 4:2:0 [NV12]", "YUV 4:2:0 Semi-Planar (NV12)"}},
    {Family::Rgb, 0, {"ARGB"}},
    {Family::Rgb, 0, {"ABGR"}},
    {Family::Rgb, 32, {"RGB30"}},
    {Family::Rgb, 32, {"BGR30"}},
}};

bool isOf(Family family, VideoFormat format) {
    const auto index = static_cast<std::uint32_t>(format);
    return index < formats.size() && formats[index].family == family;
}

const Facts& factsOf(VideoFormat format) {
    const auto index = static_cast<std::uint32_t>(format);
    // A negative number cast to the enumeration becomes a huge index and fails here, too. The
    // message converts it back, so it shows -1 instead of 4294967295.
    if (index >= formats.size())
        raise(text("Unsupported video format \"", static_cast<std::int32_t>(index), "\"."));
    return formats[index];
}

} // namespace

bool isBayerFormat(VideoFormat format) {
    return isOf(Family::Bayer, format);
}

bool isYuv422Format(VideoFormat format) {
    return isOf(Family::Yuv422, format);
}

bool isRgbFamily(VideoFormat format) {
    return isOf(Family::Rgb, format);
}

bool isRgbFormat(VideoFormat format, unsigned bitDepth) {
    if (!isRgbFamily(format))
        return false;
    const unsigned bits = factsOf(format).pixelBits;
    // The depth is compared with the bits of a whole pixel, not of a channel: RGB24 matches 24 but
    // not 8. ARGB and ABGR have no fixed size, so they match every depth.
    return bits == 0 || bitDepth == 0 || bitDepth == bits;
}

unsigned fixedBitsPerPixel(VideoFormat format) {
    const bool fixed = format == VideoFormat::Rgb24 || format == VideoFormat::Rgb32;
    return fixed ? factsOf(format).pixelBits : 0;
}

std::uint32_t bytesPerPixel(VideoFormat format, std::uint32_t bitDepth) {
    if (isRgbFamily(format) && factsOf(format).pixelBits != 0)
        return factsOf(format).pixelBits / 8;
    // In 4:2:2, each pixel has its own luma and half of a chroma pair, thus two samples. With 10
    // bits, a sample needs 2 bytes and a pixel 4.
    return bytesPerSample(bitDepth) * (isYuv422Format(format) ? 2 : 1);
}

Bastra::List<Bastra::String> videoFormatNames(VideoFormat format) {
    Bastra::List<Bastra::String> names;
    for (const char* name : factsOf(format).names)
        if (name)
            names.push_back(name);
    return names;
}

Bastra::String videoFormatToString(VideoFormat format) {
    return factsOf(format).names.front();
}

Bastra::List<Bastra::String> videoFormatNameList() {
    Bastra::List<Bastra::String> names;
    for (const Facts& facts : formats)
        names.push_back(facts.names.front());
    return names;
}

VideoFormat videoFormatFromString(const char* name) {
    // The comparison is exact, including case and spaces. A null name matches nothing and ends in
    // the error below.
    for (std::uint32_t index = 0; index < formats.size(); ++index)
        for (const char* known : formats[index].names)
            if (known && name && std::string_view(known) == name)
                return static_cast<VideoFormat>(index);
    raise(text("Can't determine video format from string \"", name ? name : "", "\"."));
}

} // namespace Common
