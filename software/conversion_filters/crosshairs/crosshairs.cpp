/*
 * Copies each accepted frame and paints two centered bars over the copy. The constructor reads
 * color, thickness and size once; `PixelFilter` then checks each frame and passes it to `convert`,
 * which turns these settings into pixels. The output keeps the input's format, because
 * `outputType` isn't overridden.
 */
#include "common/video_processor/pixel_rows.h"
#include "software/conversion_filters/common/pixel_filter.h"

#include <algorithm>
#include <cstring>

namespace Common::ConversionFilter {

namespace {

constexpr char colorName[] = "Color";
constexpr char thicknessName[] = "Thickness";
constexpr char sizeName[] = "Size";

constexpr std::uint8_t white[] = {255, 255, 255};
constexpr int defaultThickness = 2;
constexpr int defaultSize = 3;
constexpr int minValue = 1, maxSize = 100;

} // namespace

/// Draws a cross in the center of the picture.
class Crosshairs : public PixelFilter {
public:
    // Only kinds with samples of one or two bytes are listed, because `convert` copies each sample
    // from a 16-bit value.
    explicit Crosshairs(SettingValues& values)
        : PixelFilter(PlainPixels::Monochrome | PlainPixels::Bayer | PlainPixels::Rgb24 |
                      PlainPixels::Rgb32) {
        std::uint8_t color[] = {white[0], white[1], white[2]};
        values.getColor(colorName, color);
        m_color = {color[0], color[1], color[2]};
        values.getInteger(thicknessName, &m_thickness);
        values.getInteger(sizeName, &m_size);
    }

private:
    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        const FrameHandle result = in->clone(allocator());
        const std::uint64_t width = getWidth(type), height = getHeight(type);
        // For 1920 x 1080 pixels and a size of 3, this is 3 * 1080 / 100 = 32. If the shorter side
        // has fewer than 100 pixels, a small size can round down to 0, and then nothing is drawn.
        const std::uint64_t length = std::clamp(m_size, minValue, maxSize) * std::min(width, height) / 100;
        // At most `length`, which is at most the shorter side, so the subtractions in `fill` can't
        // wrap around.
        const std::uint64_t thickness = std::min<std::uint64_t>(length, std::max(m_thickness, minValue));

        const auto samples = colorSamples(pixels, m_color);
        // `Rgb32` has a fourth sample, which keeps its value from the input.
        const std::size_t drawnSamples = std::min<std::size_t>(pixels.samples, samples.size());
        const VideoProcessor::PixelRows rows = VideoProcessor::pixelRows(result, pixels.bytes());
        const auto fill = [&](std::uint64_t barWidth, std::uint64_t barHeight) {
            // With a length of 32 and a thickness of 2 in 1920 x 1080 pixels, the horizontal bar
            // begins at x = 944, y = 539.
            const std::uint64_t x = (width - barWidth) / 2, y = (height - barHeight) / 2;
            for (std::uint64_t row = y; row < y + barHeight; ++row)
                for (std::uint64_t column = x; column < x + barWidth; ++column)
                    for (std::size_t i = 0; i < drawnSamples; ++i)
                        std::memcpy(rows.row(row) + column * pixels.bytes() + i * pixels.sampleBytes,
                                    &samples[i], pixels.sampleBytes);
        };
        fill(length, thickness);
        fill(thickness, length);
        return result;
    }

    Color m_color;
    int m_thickness = defaultThickness;
    int m_size = defaultSize; ///< percentage of the shorter side
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

// Thickness has no maximum here, because `convert` limits it to the length of the bars.
extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    info->addColor(colorName, white);
    info->addInteger(thicknessName, &defaultThickness);
    info->setIntegerMinimum(thicknessName, &minValue);
    info->addInteger(sizeName, &defaultSize);
    info->setIntegerMinimum(sizeName, &minValue);
    info->setIntegerMaximum(sizeName, &maxSize);
}

extern "C" Q_DECL_EXPORT Interface* qvOpenConversionFilter(SettingValues* values) {
    return new Crosshairs(*values);
}
