/*
 * Stretches monochrome pictures in two passes over the rows. The first pass finds the lowest and
 * highest sample within the limits from the settings, the second writes a new frame in which this
 * range is stretched to the full scale of the pixel depth. The first pass has to finish before the
 * second starts, because a single range applies to the whole picture.
 */
#include "common/system/raise.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "common/video_processor/sample_rows.h"
#include "software/conversion_filters/common/pixel_filter.h"

#include <algorithm>
#include <vector>

namespace Common::ConversionFilter {

namespace {

using namespace VideoProcessor;

constexpr char minimumName[] = "Min";
constexpr char maximumName[] = "Max";
constexpr int minLevel = 0, maxLevel = 65535;

} // namespace

/// Stretches the range of values in a picture to the full range of its depth.
class Normalize : public PixelFilter {
public:
    Normalize(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Monochrome, std::move(host)) {
        values.getInteger(minimumName, &m_minimum);
        values.getInteger(maximumName, &m_maximum);
    }

private:
    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        // Checked for each frame, since the constructor accepts any pair. Equal limits are
        // allowed.
        if (m_maximum < m_minimum)
            raise("Invalid settings (Max < Min).");
        const std::size_t width = getWidth(type), height = getHeight(type);
        const PixelRows from = pixelRows(in, pixels.bytes());
        const SampleRange values = valuesOf(from, width, height, pixels);

        const FrameHandle result = newFrame(in, type);
        const PixelRows to = pixelRows(result, pixels.bytes());
        forEachRow(height, width * pixels.bytes(), [&](std::size_t y) {
            stretchSamples(from.row(y), to.row(y), width, pixels.sampleBytes, values,
                           static_cast<std::uint16_t>((1 << pixels.depth) - 1));
        });
        return result;
    }

    /// Returns the range of the values within the limits in the settings. If there are none, returns these
    /// limits, and the result is black and white. Values with bits above the depth count as full scale.
    SampleRange valuesOf(const PixelRows& rows, std::size_t width, std::size_t height,
                         const PlainPixels& pixels) const {
        const int fullScale = (1 << pixels.depth) - 1;
        if (m_minimum > fullScale || m_maximum < minLevel)
            raise(text("No pixel values lie with the specified range (", m_minimum, "-", m_maximum, ")."));
        // A negative minimum becomes 0. If the maximum reaches full scale, the window opens to
        // 65535 so that samples with stray higher bits are still found: at depth 12, a sample of
        // 5000 lies in the window and is limited to 4095 below.
        const SampleRange window{static_cast<std::uint16_t>(std::max(m_minimum, minLevel)),
                                 static_cast<std::uint16_t>(m_maximum >= fullScale ? maxLevel : m_maximum)};
        // Each row writes only its own element, so the callback shares no running minimum or
        // maximum between rows.
        std::vector<SampleRange> ranges(height);
        forEachRow(height, width * pixels.bytes(), [&](std::size_t y) {
            ranges[y] = rangeOfSamples(rows.row(y), width, pixels.sampleBytes, window);
        });
        SampleRange found;
        for (const SampleRange& range : ranges)
            found = {std::min(found.lowest, range.lowest), std::max(found.highest, range.highest)};
        // Relies on an empty range having lowest above highest, which merging empty ranges
        // preserves. With Min 100, the default Max and depth 8, a picture without a match gets
        // 100..255.
        if (found.lowest > found.highest)
            found = window;
        const auto limit = static_cast<std::uint16_t>(fullScale);
        return {std::min(found.lowest, limit), std::min(found.highest, limit)};
    }

    int m_minimum = minLevel, m_maximum = maxLevel;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    // The limits cover 16 bits because no frame, and so no depth, is known yet. With the defaults
    // the window is 0..65535 at each depth.
    for (const auto& [name, value] : {std::pair{minimumName, &minLevel}, {maximumName, &maxLevel}}) {
        info->addInteger(name, value);
        info->setIntegerMinimum(name, &minLevel);
        info->setIntegerMaximum(name, &maxLevel);
        info->setDescription(name, name, 0);
    }
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new Normalize(*values, host);
}
