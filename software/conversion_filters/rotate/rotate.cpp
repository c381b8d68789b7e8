/*
 * Turns pictures by quarter or half turns. The constructor folds angle and direction into a single
 * clockwise angle, on which all later steps depend. outputType() swaps the sides for quarter turns
 * and finds the new Bayer order; convert() then fills a frame of that type, by reversing rows for
 * 180 degrees and by transposing groups of columns otherwise.
 */
#include "common/video_processor/bayer_order.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/rotate_rows.h"
#include "common/video_processor/row_bands.h"
#include "software/conversion_filters/common/pixel_filter.h"

#include <algorithm>
#include <utility>

namespace Common::ConversionFilter {

namespace {

using namespace VideoProcessor;

constexpr char angleName[] = "Rotation";
constexpr const char* angles[] = {"90", "180", "270"};

constexpr char directionName[] = "Direction";
constexpr const char* directions[] = {"Clockwise", "Counter-clockwise"};

} // namespace

/// Rotates the picture by 90, 180 or 270 degrees.
class Rotate : public PixelFilter {
public:
    Rotate(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Monochrome | PlainPixels::Bayer | PlainPixels::Rgb24 | PlainPixels::Rgb32,
                      std::move(host)) {
        // The text of the choice is parsed as a number, so each entry of `angles` must begin with
        // its degrees.
        m_degrees = std::stoi(getSelectionSetting(values, angleName, angles[0], angles));
        // 90 counter-clockwise becomes 270 clockwise, while 180 stays 180.
        if (getSelectionSetting(values, directionName, directions[0], directions) == directions[1])
            m_degrees = 360 - m_degrees;
    }

private:
    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override {
        const DataTypeHandle out = in->clone();
        std::uint32_t rowPixels = getWidth(in);
        if (m_degrees != 180) {
            setWidth(*out, getHeight(in));
            setHeight(*out, getWidth(in));
            if (getOriginalHeight(in) != 0)
                setOriginalWidth(*out, getOriginalHeight(in));
            if (getOriginalWidth(in) != 0)
                setOriginalHeight(*out, getOriginalWidth(in));
            // After a quarter turn, the stride is rounded up to a multiple of 8 pixels: 1082 frame
            // rows give rows of 1088 pixels.
            rowPixels = (getHeight(in) + 7) / 8 * 8;
        }
        setStride(*out, rowPixels * pixels.bytes());
        if (pixels.kind == PlainPixels::Bayer)
            setVideoFormat(*out, turnedOrder(*in));
        return out;
    }

    /// Returns the Bayer order of the result, which depends on the pixels that move to the first cell.
    VideoFormat turnedOrder(const DataType& in) const {
        const unsigned lastColumn = getWidth(in) - 1, lastRow = getHeight(in) - 1;
        RedSample red = redSample(getVideoFormat(in));
        // The first pixel of the result comes from the bottom left corner at 90 degrees, the
        // bottom right at 180 and the top right at 270. The order seen from that corner is found
        // in frame coordinates, so this precedes the swap.
        red = red.afterCropping(m_degrees == 90 ? 0 : lastColumn, m_degrees == 270 ? 0 : lastRow);
        if (m_degrees != 180)
            std::swap(red.column, red.row);
        return bayerFormat(red);
    }

    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        const FrameHandle result = newFrame(in, type);
        // These are the sides of the result. After a quarter turn, `width - 1` is therefore the
        // last row of the frame.
        const std::size_t pixelBytes = pixels.bytes(), width = getWidth(type), height = getHeight(type);
        const PixelRows from = pixelRows(in, pixels.bytes()), to = pixelRows(result, pixels.bytes());
        if (m_degrees == 180) {
            forEachRow(height, width * pixelBytes, [&](std::size_t y) {
                reverseRow(from.row(height - 1 - y), to.row(y), width, pixelBytes);
            });
            return result;
        }

        // The rows of the result are columns of the frame. They are read from bottom to top, or beginning
        // with the last column.
        const auto stride = static_cast<std::ptrdiff_t>(from.stride);
        // Each group uses up to 32 neighboring pixels of a frame row at once instead of one. The
        // last group may be smaller: 1080 rows make 34 groups, the last with 24 rows.
        constexpr std::size_t groupRows = 32;
        forEachRow((height + groupRows - 1) / groupRows, groupRows * width * pixelBytes, [&](std::size_t i) {
            const std::size_t y = i * groupRows, rows = std::min(groupRows, height - y);
            // At 90 degrees, the negative source stride reads the columns upwards. At 270, the
            // columns ascend while the result is filled upwards: with a height of 100 and y = 0,
            // columns 68 to 99 go to rows 31 to 0.
            if (m_degrees == 90)
                transposePixels({from.row(width - 1) + y * pixelBytes, -stride},
                                {to.row(y), static_cast<std::ptrdiff_t>(to.stride)}, width, rows, pixelBytes);
            else
                transposePixels({from.first + (height - y - rows) * pixelBytes, stride},
                                {to.row(y + rows - 1), -static_cast<std::ptrdiff_t>(to.stride)}, width, rows,
                                pixelBytes);
        });
        return result;
    }

    int m_degrees; ///< clockwise
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    addSelectionSetting(*info, angleName, angles[0], angles);
    addSelectionSetting(*info, directionName, directions[0], directions);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new Rotate(*values, host);
}
