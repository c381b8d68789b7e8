/*
 * Lists the formats, sizes and rates of a video device, and chooses among them for the user's
 * selection. `captureModes` asks the device for each format, then for the sizes of the format,
 * then for the intervals of each size, and makes one mode of each combination. The other functions
 * only search the resulting list: `bestMode` ranks the modes of one size, and `otherChoices` calls
 * it repeatedly to find out which selections would work. Every listed mode has a non-null
 * `source`, which the searches rely on.
 */
#include "supplementary/devicedrivers/dshowcam/capture_mode.h"

#include <boost/algorithm/string/join.hpp>

#include <algorithm>
#include <iterator>
#include <set>
#include <tuple>

#include <linux/videodev2.h>

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace DirectShow {

namespace {

// One second in units of 100 ns. At 30 pictures per second, the interval is 333,333.
constexpr std::int64_t second = 10'000'000;
/// Used if the user hasn't selected a rate: 30 pictures per second.
constexpr std::int64_t defaultInterval = second / 30;
/// Tolerance for comparing intervals, because devices round them.
constexpr std::int64_t roundingError = 100;

// `sourcePixels` returns pointers into this table, so they stay valid. The flag marks gray
// formats. Three of the 32-bit codes share `AV_PIX_FMT_BGR0`, which ignores the fourth byte.
constexpr SourcePixels allSourcePixels[] = {
    {V4L2_PIX_FMT_YUYV, AV_PIX_FMT_YUYV422},       {V4L2_PIX_FMT_UYVY, AV_PIX_FMT_UYVY422},
    {V4L2_PIX_FMT_YVYU, AV_PIX_FMT_YVYU422},       {V4L2_PIX_FMT_YUV422P, AV_PIX_FMT_YUV422P},
    {V4L2_PIX_FMT_NV12, AV_PIX_FMT_NV12},          {V4L2_PIX_FMT_NV21, AV_PIX_FMT_NV21},
    {V4L2_PIX_FMT_YUV420, AV_PIX_FMT_YUV420P},     {V4L2_PIX_FMT_RGB24, AV_PIX_FMT_RGB24},
    {V4L2_PIX_FMT_BGR24, AV_PIX_FMT_BGR24},        {V4L2_PIX_FMT_BGR32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_XBGR32, AV_PIX_FMT_BGR0},        {V4L2_PIX_FMT_ABGR32, AV_PIX_FMT_BGR0},
    {V4L2_PIX_FMT_RGB565, AV_PIX_FMT_RGB565LE},    {V4L2_PIX_FMT_GREY, AV_PIX_FMT_GRAY8, true},
    {V4L2_PIX_FMT_Y10, AV_PIX_FMT_GRAY10LE, true}, {V4L2_PIX_FMT_Y12, AV_PIX_FMT_GRAY12LE, true},
    {V4L2_PIX_FMT_Y14, AV_PIX_FMT_GRAY14LE, true}, {V4L2_PIX_FMT_Y16, AV_PIX_FMT_GRAY16LE, true},
    {V4L2_PIX_FMT_SBGGR8, AV_PIX_FMT_BAYER_BGGR8}, {V4L2_PIX_FMT_SGBRG8, AV_PIX_FMT_BAYER_GBRG8},
    {V4L2_PIX_FMT_SGRBG8, AV_PIX_FMT_BAYER_GRBG8}, {V4L2_PIX_FMT_SRGGB8, AV_PIX_FMT_BAYER_RGGB8},
    {V4L2_PIX_FMT_MJPEG, AV_PIX_FMT_NONE},         {V4L2_PIX_FMT_JPEG, AV_PIX_FMT_NONE},
};

/// Returns true for the raw data of a color sensor. The device doesn't apply its white balance to this data,
/// so other formats are better.
bool isRaw(const SourcePixels& source) {
    // There is no descriptor for `AV_PIX_FMT_NONE`, so compressed formats don't count as raw.
    const AVPixFmtDescriptor* const layout = av_pix_fmt_desc_get(source.pixels);
    return layout && layout->flags & AV_PIX_FMT_FLAG_BAYER;
}

// Offered if a device supports any size or rate within limits.
struct Size {
    std::uint32_t width, height;
    bool operator==(const Size&) const = default;
};
constexpr Size usualSizes[] = {{320, 240},   {640, 480},   {720, 480},  {720, 576},
                               {800, 600},   {1024, 768},  {1280, 720}, {1280, 1024},
                               {1920, 1080}, {2560, 1440}, {3840, 2160}};
constexpr int usualRates[] = {1, 5, 10, 15, 20, 25, 30, 50, 60, 90, 120};

// Multiplies in 64 bits before it divides, to keep the precision: 1/30 s becomes 333,333. A zero
// denominator gives 0, which stands for an unknown interval.
std::int64_t ticks(const v4l2_fract& seconds) {
    return seconds.denominator ? second * seconds.numerator / seconds.denominator : 0;
}

std::vector<std::int64_t> intervalsOf(const VideoNode& node, std::uint32_t code, const Size& size) {
    std::vector<std::int64_t> intervals;
    v4l2_frmivalenum found{};
    found.pixel_format = code;
    found.width = size.width;
    found.height = size.height;
    // The device fills in the entry for each index, and the first failed request ends the list.
    for (; node.request(VIDIOC_ENUM_FRAMEINTERVALS, &found) == 0; ++found.index) {
        if (found.type == V4L2_FRMIVAL_TYPE_DISCRETE) {
            intervals.push_back(ticks(found.discrete));
            continue;
        }
        // A single entry describes the whole range. Its limits are intervals, so the minimum
        // belongs to the highest rate: limits of 1/30 s and 1/5 s give the usual rates from 5 to
        // 30.
        for (const int rate : usualRates) {
            if (second / rate >= ticks(found.stepwise.min) && second / rate <= ticks(found.stepwise.max))
                intervals.push_back(second / rate);
        }
        break;
    }
    // Without this entry, `captureModes` would create no mode at all for a size whose rates are
    // unknown.
    if (intervals.empty())
        intervals.push_back(0);
    return intervals;
}

std::vector<Size> sizesOf(const VideoNode& node, std::uint32_t code, const Size& current) {
    std::vector<Size> sizes;
    v4l2_frmsizeenum found{};
    found.pixel_format = code;
    for (; node.request(VIDIOC_ENUM_FRAMESIZES, &found) == 0; ++found.index) {
        if (found.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
            sizes.push_back({found.discrete.width, found.discrete.height});
            continue;
        }
        const auto& range = found.stepwise;
        // A step of 0 would make the remainder undefined, so it is taken as no restriction. With a
        // minimum of 160 and a step of 32, 640 fits, because 480 is 15 steps, but 720 doesn't,
        // because 560 is 17.5 steps.
        const auto fits = [](std::uint32_t value, std::uint32_t min, std::uint32_t max, std::uint32_t step) {
            return value >= min && value <= max && (step == 0 || (value - min) % step == 0);
        };
        const auto add = [&](const Size& size) {
            if (fits(size.width, range.min_width, range.max_width, range.step_width) &&
                fits(size.height, range.min_height, range.max_height, range.step_height) &&
                std::find(sizes.begin(), sizes.end(), size) == sizes.end())
                sizes.push_back(size);
        };
        std::for_each(std::begin(usualSizes), std::end(usualSizes), add);
        // The current and the largest size may not be among the usual ones. `add` drops them if
        // they are already listed or don't match the steps.
        add(current);
        add({range.max_width, range.max_height});
        break;
    }
    return sizes;
}

} // namespace

const SourcePixels* sourcePixels(std::uint32_t code) {
    const auto found = std::find_if(std::begin(allSourcePixels), std::end(allSourcePixels),
                                    [code](const SourcePixels& each) { return each.code == code; });
    return found == std::end(allSourcePixels) ? nullptr : found;
}

// If the request fails, the result has no source and a size of 0 x 0. The source is also null if
// the current format can't be converted, so check it before use.
CaptureMode currentMode(const VideoNode& node) {
    v4l2_format format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    if (node.request(VIDIOC_G_FMT, &format) != 0)
        return {};
    return {sourcePixels(format.fmt.pix.pixelformat), format.fmt.pix.width, format.fmt.pix.height, 0};
}

std::vector<CaptureMode> captureModes(const VideoNode& node) {
    std::vector<CaptureMode> modes;
    const CaptureMode current = currentMode(node);
    v4l2_fmtdesc format{};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    for (; node.request(VIDIOC_ENUM_FMT, &format) == 0; ++format.index) {
        // Skipping unknown formats here keeps null sources out of the list.
        const SourcePixels* const source = sourcePixels(format.pixelformat);
        if (!source)
            continue;
        std::vector<Size> sizes = sizesOf(node, format.pixelformat, {current.width, current.height});
        // A frame grabber lists no sizes, because it only has that of its signal.
        if (sizes.empty())
            sizes.push_back({current.width, current.height});
        for (const Size& size : sizes) {
            for (const std::int64_t interval : intervalsOf(node, format.pixelformat, size))
                modes.push_back({source, size.width, size.height, interval});
        }
    }
    return modes;
}

// The result points into `modes`, so it is valid only as long as that vector is unchanged.
const CaptureMode* bestMode(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                            const PixelType& type) {
    const std::int64_t interval = wanted.interval > 0 ? wanted.interval : defaultInterval;
    const bool isGray = type.model == StreamingDeviceInfo::Monochrome;
    // Lists the mode's disadvantages, the most important one first. The mode with the smallest result is the
    // best.
    const auto faults = [&](const CaptureMode& mode) {
        // If 333,333 is wanted, 333,400 is still fast enough, but 400,000, which is 25 pictures
        // per second, is too slow. An unknown interval of 0 never counts as too slow.
        const bool isTooSlow = mode.interval > interval + roundingError;
        // Deep gray frames need exactly their own format to avoid a conversion. For other types,
        // it only matters whether both sides are gray or both are color.
        const bool hasOtherPixels =
            isGray && type.isDeepGray() ? mode.source->pixels != type.pixels : isGray != mode.source->isGray;
        // Tuples are compared from left to right, and false is less than true. For color at 30
        // pictures per second, Motion-JPEG at 30 beats YUYV at 5, because being too slow comes
        // before compression; if both reach 30, YUYV wins. Among modes that are too slow, the
        // fastest wins. For the others that entry is 0, so their rates only matter in the last
        // place.
        return std::tuple(!isGray && mode.source->isGray, isRaw(*mode.source), isTooSlow,
                          isTooSlow ? mode.interval : 0, mode.source->isCompressed(), hasOtherPixels,
                          std::abs(mode.interval - interval));
    };
    const CaptureMode* best = nullptr;
    for (const CaptureMode& mode : modes) {
        if (mode.width != wanted.width || mode.height != wanted.height)
            continue;
        // Eight-bit or color pictures can't supply the depth of these types, so such modes are
        // excluded instead of ranked low.
        if (type.isDeepGray() && (!mode.source->isGray || mode.source->pixels == AV_PIX_FMT_GRAY8))
            continue;
        // With equal faults, the mode that the device listed first stays.
        if (!best || faults(mode) < faults(*best))
            best = &mode;
    }
    return best;
}

std::optional<std::int32_t> grayPixelType(const std::vector<CaptureMode>& modes) {
    const auto isGray = [](const CaptureMode& mode) { return mode.source->isGray; };
    if (modes.empty() || !std::all_of(modes.begin(), modes.end(), isGray))
        return {};
    // Counts down, so the last entry of `pixelTypes` that any mode delivers wins. Only a match
    // ends the loop: every gray format in `allSourcePixels` needs an entry in `pixelTypes`.
    for (auto index = static_cast<std::int32_t>(pixelTypes.size()) - 1;; --index) {
        const auto isDelivered = [index](const CaptureMode& mode) {
            return mode.source->pixels == pixelTypes[index].pixels;
        };
        if (std::any_of(modes.begin(), modes.end(), isDelivered))
            return index;
    }
}

std::string otherChoices(const std::vector<CaptureMode>& modes, const WantedMode& wanted,
                         const PixelType& type) {
    std::set<std::pair<std::uint32_t, std::uint32_t>> sizes;
    std::vector<std::string> sizeNames, typeNames;
    for (const CaptureMode& mode : modes) {
        // The interval affects only which mode is best, not whether there is one, so 0 is enough
        // here. The set removes duplicates and sorts by width, then by height.
        if (bestMode(modes, {mode.width, mode.height, 0}, type))
            sizes.insert({mode.width, mode.height});
    }
    for (const auto& [width, height] : sizes)
        sizeNames.push_back(std::to_string(width) + " x " + std::to_string(height));
    // Keeps the wanted size and tries other types, the reverse of the search above.
    for (const PixelType& each : pixelTypes) {
        if ((each.isUsual || each.isDeepGray()) && bestMode(modes, wanted, each))
            typeNames.push_back(each.name);
    }
    std::string text;
    if (!sizeNames.empty())
        text += std::string("\nSizes for \"") + type.name + "\": " + boost::algorithm::join(sizeNames, ", ") +
                ".";
    if (!typeNames.empty())
        text += "\nPixel types for the present size: " + boost::algorithm::join(typeNames, ", ") + ".";
    return text;
}

} // namespace DirectShow
