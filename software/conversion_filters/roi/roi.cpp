/*
 * Cuts a rectangle out of each frame, or blackens everything around it. The settings count pixels
 * of the full sensor, so regionOf() scales them to the share of columns and rows that the camera
 * sends, and rangeOf() fits each dimension into the frame. outputType() and convert() both call
 * regionOf() with the incoming type. They must get the same region, since one sets the size of the
 * result and the other copies the pixels.
 */
#include "common/video_processor/bayer_order.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "software/conversion_filters/common/pixel_filter.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace Common::ConversionFilter {

namespace {

constexpr char centerName[] = "Center";
constexpr char cropName[] = "Crop";
constexpr int zero = 0;
constexpr bool defaultCenter = false, defaultCrop = true;

/// The settings that are a number of pixels, in the order of `Region`.
constexpr struct {
    const char* name;
    const char* description;
} edges[] = {
    {"X-Offset", "The first column of the ROI\nIgnored when \"Center\" is checked"},
    {"Y-Offset", "The first row of the ROI\nIgnored when \"Center\" is checked"},
    {"Width", "The number of columns in the ROI\nSet to zero to use the maximum number of columns"},
    {"Height", "The number of rows in the ROI\nSet to zero to use the maximum number of rows"},
};
constexpr char centerDescription[] =
    "Center the ROI in the image\nWhen enabled \"X-Offset\" and \"Y-Offset\" are automatically calculated";
constexpr char cropDescription[] = "Crop (reduce) the image to the ROI size";

/// One dimension of the region, in pixels of the frame.
struct Range {
    std::uint32_t first, size;
};

/// `kept` is the fraction of the sensor's columns or rows that the camera sends. `unit` is the number of
/// pixels that must stay together.
Range rangeOf(int offset, int size, double kept, bool center, std::uint32_t pixels, std::uint32_t unit) {
    // With `kept` = 0.5, an offset of 101 and a size of 50 become 50 and 25. The offset is held
    // below `pixels`, so that at least one pixel remains.
    const auto wanted = static_cast<std::uint32_t>(size * kept);
    std::uint32_t first = std::min(static_cast<std::uint32_t>(offset * kept), pixels - 1);
    // A size of 0 means everything, so there is nothing to center. Otherwise, 1001 of 1920 pixels
    // begin at 960 - 500 = 460.
    if (center)
        first = wanted != 0 ? pixels / 2 - std::min(wanted, pixels) / 2 : 0;
    // Moves the start back to the beginning of a unit. This must come before `rest`, which counts
    // from the final start.
    first -= first % unit;
    const std::uint32_t rest = pixels - first;
    if (wanted == 0 || wanted >= rest)
        return {first, rest};
    // Rounds up to whole units, but not past the end of the frame: with a unit of 2, 25 pixels
    // become 26.
    return {first, std::min((wanted + unit - 1) / unit * unit, rest)};
}

} // namespace

/// Keeps a rectangle of the picture. The rest is removed or becomes black.
class Roi : public PixelFilter {
public:
    Roi(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Any, std::move(host)) {
        for (std::size_t i = 0; i < std::size(edges); ++i) {
            values.getInteger(edges[i].name, &m_edges[i]);
            // rangeOf() converts to unsigned, which is undefined for negative numbers of this
            // kind, so they become 0 here.
            m_edges[i] = std::max(m_edges[i], zero);
        }
        values.getBoolean(centerName, &m_center);
        values.getBoolean(cropName, &m_crop);
    }

private:
    struct Region {
        Range columns, rows;
        double keptColumns, keptRows;
    };

    Region regionOf(const DataTypeHandle& type, const PlainPixels& pixels) const {
        const std::uint64_t mask = getReductionBitMask(type);
        Region region{};
        // The low half of the mask stands for columns, the high half for rows. 16 set bits of 32
        // give a fraction of 0.5.
        region.keptColumns = std::popcount(static_cast<std::uint32_t>(mask)) / 32.0;
        region.keptRows = std::popcount(static_cast<std::uint32_t>(mask >> 32)) / 32.0;
        // In 4:2:2, two neighboring pixels share their color.
        const std::uint32_t pair = pixels.kind == PlainPixels::Yuv422 ? 2 : 1;
        region.columns = rangeOf(m_edges[0], m_edges[2], region.keptColumns, m_center, getWidth(type), pair);
        region.rows = rangeOf(m_edges[1], m_edges[3], region.keptRows, m_center, getHeight(type), 1);
        return region;
    }

    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override {
        const DataTypeHandle out = in->clone();
        if (!m_crop)
            return out;
        const auto [columns, rows, keptColumns, keptRows] = regionOf(in, pixels);
        // The original size counts pixels of the sensor, so the fraction is divided out again: 500
        // columns at 0.5 stand for 1000. An original size of 0 stays 0, and a fraction of 0 must
        // not become a divisor.
        if (getOriginalWidth(in) != 0 && keptColumns > 0)
            setOriginalWidth(*out, static_cast<std::uint32_t>(columns.size / keptColumns));
        if (getOriginalHeight(in) != 0 && keptRows > 0)
            setOriginalHeight(*out, static_cast<std::uint32_t>(rows.size / keptRows));
        setWidth(*out, columns.size);
        setHeight(*out, rows.size);
        setStride(*out, columns.size * pixels.bytes());
        if (pixels.kind == PlainPixels::Bayer) {
            // An odd offset changes which color comes first. The order is adapted to the region,
            // so the region needn't be rounded to whole Bayer cells.
            const auto red =
                VideoProcessor::redSample(pixels.format).afterCropping(columns.first, rows.first);
            setVideoFormat(*out, VideoProcessor::bayerFormat(red));
        }
        return out;
    }

    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        // `type` already describes the result, which may be cropped, so the region has to come
        // from the type of the frame itself.
        const Region region = regionOf(in->getDataType(), pixels);
        const std::size_t before = std::size_t(region.columns.first) * pixels.bytes();
        const std::size_t bytes = std::size_t(region.columns.size) * pixels.bytes();
        const FrameHandle result = newFrame(in, type);
        const VideoProcessor::PixelRows from = VideoProcessor::pixelRows(in, pixels.bytes());
        const VideoProcessor::PixelRows to = VideoProcessor::pixelRows(result, pixels.bytes());
        if (m_crop) {
            VideoProcessor::forEachRow(region.rows.size, bytes, [&](std::size_t y) {
                std::memcpy(to.row(y), from.row(region.rows.first + y) + before, bytes);
            });
            return result;
        }

        const std::vector<std::uint8_t> black = blackRow(pixels, getWidth(type), to.stride);
        VideoProcessor::forEachRow(getHeight(type), to.stride, [&](std::size_t y) {
            // The whole stride becomes black first; then the region is copied over it at its old
            // position.
            std::memcpy(to.row(y), black.data(), to.stride);
            // The first comparison keeps the unsigned subtraction from wrapping around in rows
            // above the region.
            if (y >= region.rows.first && y - region.rows.first < region.rows.size)
                std::memcpy(to.row(y) + before, from.row(y) + before, bytes);
        });
        return result;
    }

    // In the order of `edges`: 0 and 2 are the offset and size of the columns, 1 and 3 those of
    // the rows.
    int m_edges[std::size(edges)] = {};
    bool m_center = defaultCenter, m_crop = defaultCrop;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    for (const auto& [name, description] : edges) {
        // Zero is the default as well as the minimum. With all four at zero, rangeOf() returns the
        // whole frame.
        info->addInteger(name, &zero);
        info->setIntegerMinimum(name, &zero);
        info->setDescription(name, description, 0);
    }
    info->addBoolean(centerName, &defaultCenter);
    info->setDescription(centerName, centerDescription, 0);
    info->addBoolean(cropName, &defaultCrop);
    info->setDescription(cropName, cropDescription, 0);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new Roi(*values, host);
}
