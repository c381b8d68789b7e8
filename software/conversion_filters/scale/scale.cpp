/*
 * Resizes frames to a fixed number of pixels or to a percentage of their size. outputType() does
 * the arithmetic and rejects sizes that are empty or too large; convert() leaves the pixels to
 * resize(), which gets the target size through the type. Width and height are treated separately,
 * so the proportions may change.
 */
#include "common/system/raise.h"
#include "common/video_processor/resize.h"
#include "software/conversion_filters/common/pixel_filter.h"

#include <cstdint>
#include <limits>

namespace Common::ConversionFilter {

namespace {

constexpr char widthName[] = "Horizontal Resolution";
constexpr char heightName[] = "Vertical Resolution";
constexpr char percentName[] = "Resolutions are Percentages";

constexpr int defaultSize = 50;
constexpr bool defaultIsPercent = true;

} // namespace

/// Makes the picture smaller or larger.
class Scale : public PixelFilter {
public:
    Scale(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Monochrome | PlainPixels::Bayer | PlainPixels::Rgb24 | PlainPixels::Rgb32 |
                          PlainPixels::Rgb48 | PlainPixels::Argb | PlainPixels::Yuv422 | PlainPixels::Deep,
                      std::move(host)) {
        values.getInteger(widthName, &m_width);
        values.getInteger(heightName, &m_height);
        values.getBoolean(percentName, &m_isPercent);
    }

private:
    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override {
        // Settings below 1 come back from scaled() unchanged, so they reach the check below and
        // raise an error. An odd 4:2:2 width is then rounded up, 541 to 542, unless the width
        // doesn't change at all.
        std::int64_t width = scaled(m_width, getWidth(in)), height = scaled(m_height, getHeight(in));
        // Two neighboring pixels share their color.
        if (pixels.kind == PlainPixels::Yuv422 && width > 0 && width != getWidth(in))
            width += width % 2;
        constexpr std::int64_t maxBufferSize = std::numeric_limits<std::int32_t>::max();
        // Dividing the limit avoids an overflow of the product, and the height is tested before it
        // becomes a divisor. With 4 bytes per pixel and 10000 rows, up to 53687 columns are
        // accepted.
        if (width < 1 || height < 1 || width > maxBufferSize / pixels.bytes() / height)
            raise(text("Frames can't be scaled to ", width, " x ", height, " pixels."));

        const DataTypeHandle out = in->clone();
        setWidth(*out, static_cast<std::uint32_t>(width));
        setStride(*out, static_cast<std::uint32_t>(width * pixels.bytes()));
        setHeight(*out, static_cast<std::uint32_t>(height));
        // An original size that is present becomes the size before scaling, not a scaled one.
        if (getOriginalWidth(in) != 0) {
            setOriginalWidth(*out, getWidth(in));
            setOriginalHeight(*out, getHeight(in));
        }
        return out;
    }

    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type, const PlainPixels&) override {
        return VideoProcessor::resize(in, type, allocator());
    }

    std::int64_t scaled(int setting, std::uint32_t pixels) const {
        if (!m_isPercent || setting < 1)
            return setting;
        // Fractions are cut off, but at least one pixel remains: 50 percent of 1081 is 540, and 1
        // percent of 50 is 1 instead of 0.
        return std::max<std::int64_t>(1, static_cast<std::int64_t>(setting / 100.0 * pixels));
    }

    int m_width = defaultSize, m_height = defaultSize;
    bool m_isPercent = defaultIsPercent;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    info->addInteger(widthName, &defaultSize);
    info->addInteger(heightName, &defaultSize);
    info->addBoolean(percentName, &defaultIsPercent);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new Scale(*values, host);
}
