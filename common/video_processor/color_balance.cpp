/*
 * Computes white balance gains from a frame and puts them into a conversion sequence.
 * `GainSettings` adds up each channel and derives the gains, and `ConversionSettings` stores them
 * under the names that the lookup table step uses. `CleanConversion` takes the last balancing step
 * out of a sequence, and `BalancedConversion` puts a new one in the same place. A clean conversion
 * isn't modified by this, so it can be combined with new gains again and again.
 */
#include "common/video_processor/color_balance.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/lut_setting_names.h"
#include "common/video_processor/pixel_rows.h"

#include <algorithm>
#include <iterator>

namespace Common::ColorBalance {
namespace {

// The name by which the balancing step is found in a sequence, and under which the new one is
// added.
constexpr auto balancingStep = "rgbmap";

// The size of a pixel in bytes, and the offset of each color in it.
struct PixelLayout {
    VideoFormat format;
    unsigned bytes;
    unsigned red, green, blue;
};
constexpr PixelLayout layouts[] = {
    {VideoFormat::Rgb24, 3, 0, 1, 2},
    {VideoFormat::Bgr24, 3, 2, 1, 0},
    {VideoFormat::Rgb32, 4, 0, 1, 2},
    {VideoFormat::Bgr32, 4, 2, 1, 0},
};

const PixelLayout* layoutOf(VideoFormat format) {
    const auto* const layout = std::ranges::find(layouts, format, &PixelLayout::format);
    return layout == std::end(layouts) ? nullptr : layout;
}

struct ChannelSums {
    // 32 bits would overflow after 16843009 pixels with the value 255.
    std::uint64_t red = 0, green = 0, blue = 0;
};

ChannelSums channelSums(const FrameHandle& frame) {
    if (!frame)
        raise("Empty frame");
    const DataTypeHandle type = frame->getDataType();
    const PixelLayout* const found = layoutOf(getVideoFormat(type));
    if (!found)
        raise("Unsupported data type.");
    const PixelLayout& layout = *found;
    const auto rows = VideoProcessor::pixelRows(frame, layout.bytes);
    const std::uint32_t width = getWidth(type), height = getHeight(type);
    ChannelSums sums;
    for (std::uint32_t y = 0; y < height; ++y) {
        // Each row is looked up anew, because there may be padding between the rows.
        const std::uint8_t* pixel = rows.row(y);
        for (std::uint32_t x = 0; x < width; ++x, pixel += layout.bytes) {
            sums.red += pixel[layout.red];
            sums.green += pixel[layout.green];
            sums.blue += pixel[layout.blue];
        }
    }
    return sums;
}

} // namespace

bool isSupportedFormat(VideoFormat format) {
    return layoutOf(format) != nullptr;
}

GainSettings::GainSettings(FrameHandle frame) {
    // All channels have the same number of pixels, so the sums have the same ratios as the means.
    const ChannelSums sums = channelSums(frame);
    // A sum of 0 for red or blue would be a divisor below, and for green it would make both gains
    // 0.
    if (sums.red == 0 || sums.green == 0 || sums.blue == 0)
        return;
    // With sums of 500 for red, 1000 for green and 800 for blue, the gains are 2 and 1.25.
    m_red = double(sums.green) / double(sums.red);
    m_blue = double(sums.green) / double(sums.blue);
}

ConversionSettings::ConversionSettings(const GainSettings& gains) {
    // Planes 0, 1 and 2 are red, green and blue.
    m_settings[Lut::planeGainSettingName(0)] = gains.red();
    m_settings[Lut::planeGainSettingName(1)] = gains.green();
    m_settings[Lut::planeGainSettingName(2)] = gains.blue();
}

CleanConversion::CleanConversion(const Conversion::Sequence& sequence) {
    // If no balancing step is found, this stays at the end. All steps then count as before it, and
    // a new balancing step goes to the end of the sequence.
    auto last = sequence.end();
    for (auto step = sequence.begin(); step != sequence.end(); ++step) {
        if (step->name == balancingStep)
            last = step;
    }
    bool isAfter = false;
    for (auto step = sequence.begin(); step != sequence.end(); ++step) {
        if (step == last)
            isAfter = true;
        else
            (isAfter ? m_stepsAfter : m_stepsBefore).push_back(*step);
    }
}

BalancedConversion::BalancedConversion(const CleanConversion& clean, const Setting::Values& settings)
    : m_conversion(clean.stepsBefore()) {
    m_conversion.push_back({balancingStep, settings});
    for (const Conversion::Step& step : clean.stepsAfter())
        m_conversion.push_back(step);
}

} // namespace Common::ColorBalance
