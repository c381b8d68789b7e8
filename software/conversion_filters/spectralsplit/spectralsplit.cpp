/*
 * Turns each block of 4 x 4 samples into four values, red, green, blue and mono, and arranges
 * these as gray or RGB pixels. The values are either single samples of the block, in picked(), or
 * weighted sums of all sixteen, in mixed(). outputType() derives the size and format from the
 * chosen plane, and writeSamples() or writeColors() must fill exactly that layout. convert() loads
 * the calibration before split() goes through the blocks, because split() only reads it.
 */
#include "common/system/raise.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "software/conversion_filters/common/file_content.h"
#include "software/conversion_filters/common/pixel_filter.h"
#include "software/conversion_filters/spectralsplit/calibration.h"

#include <algorithm>
#include <cstdio>

namespace Common::ConversionFilter {

namespace {

using namespace VideoProcessor;

constexpr char methodName[] = "Pre Processing Method";
constexpr const char* methods[] = {"Calibration File", "Pixel Location"};
constexpr char fileName[] = "Calibration File";
constexpr char planeName[] = "Display Plane";

/// The channels in the order of their samples, each with its default pixel in a block.
constexpr struct {
    const char* name;
    const char* defaultPixel;
    // Index in the block, counted row by row from 0. It must agree with the text: "Pixel 3,2" is
    // column 3 in row 2, so 2 + 4 * 1 = 6.
    std::size_t pixel;
} channels[] = {
    {"Red", "Pixel 3,2", 6}, {"Green", "Pixel 1,2", 4}, {"Blue", "Pixel 3,4", 14}, {"Mono", "Pixel 1,4", 12}};

// The order carries meaning. It matches `planes`, Red to Mono follow the channel order, and
// everything from Rgb on is written in color.
enum class Plane { All, Red, Green, Blue, Mono, PreProcessed, Rgb, RgbBesideMono, RgbAboveMono };
constexpr const char* planes[] = {"All",
                                  "Red",
                                  "Green",
                                  "Blue",
                                  "Mono",
                                  "Pre-Processed",
                                  "RGB",
                                  "RGB + Mono (Horizontal)",
                                  "RGB + Mono (Vertical)"};
/// Names used in older settings.
constexpr std::pair<const char*, Plane> legacyPlanes[] = {
    {"Near-IR", Plane::Mono},
    {"RGB + Near-IR (Horizontal)", Plane::RgbBesideMono},
    {"RGB + Near-IR (Vertical)", Plane::RgbAboveMono}};

// Indices into `gains` and `m_gains`, so the names must keep this order.
enum Gain { RedBalance, GreenBalance, BlueBalance, RgbGain, MonoGain };
constexpr const char* gains[] = {"Red Balance", "Green Balance", "Blue Balance", "RGB Gain", "Mono Gain"};
constexpr double minGain = 1, maxGain = 10;

// Current names are found by their position in `planes`, older ones through the table. A missing
// or unknown name selects all planes.
Plane planeOf(SettingValues& values) {
    char text[SettingValues::textSize];
    if (values.getString(planeName, text)) {
        for (std::size_t i = 0; i < std::size(planes); ++i)
            if (std::strcmp(text, planes[i]) == 0)
                return static_cast<Plane>(i);
        for (const auto& [name, plane] : legacyPlanes)
            if (std::strcmp(text, name) == 0)
                return plane;
    }
    return Plane::All;
}

// Returns the name of a choice, column first and counted from 1: 6 becomes "Pixel 3,2". The
// constructor parses this form, so both must change together.
std::string pixelText(std::size_t pixel) {
    return text("Pixel ", pixel % 4 + 1, ",", pixel / 4 + 1);
}

} // namespace

/// Splits the mosaic of a sensor with 4 x 4 filters into red, green, blue and an unfiltered channel.
class SpectralSplit : public PixelFilter {
public:
    SpectralSplit(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Monochrome, std::move(host)), m_plane(planeOf(values)) {
        m_isCalibrated = getSelectionSetting(values, methodName, methods[1], methods) == methods[0];
        char text[SettingValues::textSize];
        if (values.getString(fileName, text))
            m_calibrationFile = text;
        for (std::size_t i = 0; i < std::size(channels); ++i) {
            m_pixels[i] = channels[i].pixel;
            unsigned column, row;
            // If the text can't be parsed, the channel keeps its default pixel. The numbers are
            // unsigned, so a 0 wraps around when 1 is subtracted and fails the comparison with 4,
            // just like a 5.
            if (values.getString(channels[i].name, text) &&
                std::sscanf(text, "Pixel %u,%u", &column, &row) == 2 && column - 1 < 4 && row - 1 < 4)
                m_pixels[i] = column - 1 + 4 * (row - 1);
        }
        for (std::size_t i = 0; i < std::size(gains); ++i)
            values.getFloatingPoint(gains[i], &m_gains[i]);
    }

private:
    using Quad = std::array<std::uint16_t, 4>;

    /// Samples that consist of complete bytes have no gaps, so their packing doesn't matter.
    std::optional<PlainPixels> accepts(const DataTypeHandle& type) const override {
        // The null check and the check for video come first because the bit depth is read from the
        // type. Depths such as 10 or 12 keep their packing and are judged as they are.
        if (!type || type->getType() != DataType::Type::Video || getBitDepth(type) % 8 != 0)
            return PixelFilter::accepts(type);
        return PixelFilter::accepts(withoutPacking(type));
    }

    // Works on a clone, so the type of the caller keeps its packing.
    static DataTypeHandle withoutPacking(const DataTypeHandle& type) {
        const DataTypeHandle plain = type->clone();
        setPackType(*plain, PackType::None);
        return plain;
    }

    DataTypeHandle outputType(const DataTypeHandle& in, const PlainPixels& pixels) override {
        // Columns and rows beyond the last complete block are dropped: a width of 1922 gives 480
        // blocks and loses 2 columns.
        const std::uint32_t columns = getWidth(in) / 4, rows = getHeight(in) / 4;
        if (columns == 0 || rows == 0)
            return nullptr;
        const bool isOneChannel = m_plane >= Plane::Red && m_plane <= Plane::Mono;
        // For 1920 x 1080, which is 480 x 270 blocks, a single channel gives 480 x 270 pixels, RGB
        // beside mono 1920 x 540, RGB above mono 960 x 1080, and the other planes 960 x 540.
        const std::uint32_t width = columns * (isOneChannel ? 1 : m_plane == Plane::RgbBesideMono ? 4 : 2);
        const DataTypeHandle out = withoutPacking(in);
        setWidth(*out, width);
        setHeight(*out, rows * (isOneChannel ? 1 : m_plane == Plane::RgbAboveMono ? 4 : 2));
        if (m_plane >= Plane::Rgb) {
            setVideoFormat(*out, pixels.sampleBytes == 1 ? VideoFormat::Rgb24 : VideoFormat::Rgb48);
            setBitDepth(*out, 24 * pixels.sampleBytes);
        }
        // The bytes per pixel are asked of `out`, so its format and bit depth must be set before.
        setStride(*out, width * getBytesPerPixel(out));
        return out;
    }

    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        // Weights that the file lacks leave red, green, blue and mono on pixels 0, 4, 8 and 12,
        // whatever `m_pixels` says.
        if (m_isCalibrated)
            m_calibration = m_calibrationContent.get(m_calibrationFile, readCalibration);
        const FrameHandle result = newFrame(in, type);
        if (pixels.sampleBytes == 1)
            split<std::uint8_t>(in, result, pixels);
        else
            split<std::uint16_t>(in, result, pixels);
        return result;
    }

    template <typename Sample>
    void split(const FrameHandle& in, const FrameHandle& result, const PlainPixels& pixels) const {
        const std::size_t columns = getWidth(in->getDataType()) / 4, rows = getHeight(in->getDataType()) / 4;
        const PixelRows from = pixelRows(in, sizeof(Sample));
        const PixelRows to = pixelRows(result, getBytesPerPixel(result->getDataType()));
        // One step handles a row of blocks, which is four rows of the frame. No two steps write to
        // the same row of the result, whichever plane is shown.
        forEachRow(rows, matrixCost * 16 * columns * sizeof(Sample), [&](std::size_t y) {
            for (std::size_t x = 0; x < columns; ++x) {
                std::array<Sample, 16> block;
                // Gathers the block row by row, so that its indices match those of `m_pixels` and
                // the calibration. Copying bytes makes no demand on the alignment of the frame.
                for (std::size_t row = 0; row < 4; ++row)
                    std::memcpy(&block[4 * row], from.row(4 * y + row) + 4 * x * sizeof(Sample),
                                4 * sizeof(Sample));
                const Quad quad = m_isCalibrated ? mixed(block, pixels.depth) : picked(block);
                if (m_plane >= Plane::Rgb)
                    writeColors<Sample>(quad, to, x, y, columns, rows, pixels.depth);
                else
                    writeSamples<Sample>(quad, to, x, y, columns, rows);
            }
        });
    }

    template <typename Block>
    Quad picked(const Block& block) const {
        return {block[m_pixels[0]], block[m_pixels[1]], block[m_pixels[2]], block[m_pixels[3]]};
    }

    template <typename Block>
    Quad mixed(const Block& block, std::uint32_t depth) const {
        // 64 bits are needed: sixteen samples of 65535 with the largest weight, 1e8 * 10000, add
        // up to about 1.05e18.
        std::array<std::int64_t, 4> sums{};
        for (std::size_t pixel = 0; pixel < block.size(); ++pixel)
            for (std::size_t channel = 0; channel < sums.size(); ++channel)
                sums[channel] += block[pixel] * m_calibration[pixel][channel];
        Quad quad;
        // Removes the factor of the weights: 200 * 5000 + 100 * 5000 is 1500000, which gives 150.
        // Negative sums become 0, and with a depth of 12 the limit is 4095.
        for (std::size_t channel = 0; channel < sums.size(); ++channel)
            quad[channel] = static_cast<std::uint16_t>(
                std::clamp<std::int64_t>(sums[channel] / calibrationUnit, 0, (1 << depth) - 1));
        return quad;
    }

    /// Writes the channels of a block: all four as separate tiles, only one of them, or all four side by
    /// side.
    template <typename Sample>
    void writeSamples(const Quad& quad, const PixelRows& to, std::size_t x, std::size_t y,
                      std::size_t columns, std::size_t rows) const {
        const auto write = [&](std::size_t column, std::size_t row, std::size_t channel) {
            const Sample sample = static_cast<Sample>(quad[channel]);
            std::memcpy(to.row(row) + column * sizeof sample, &sample, sizeof sample);
        };
        // The distance from Red is the index of the channel: Blue gives 2.
        if (m_plane >= Plane::Red && m_plane <= Plane::Mono)
            return write(x, y, static_cast<std::size_t>(m_plane) - static_cast<std::size_t>(Plane::Red));
        // With 480 x 270 blocks, mono of block 5, 7 goes to 485, 277 for All, in the bottom right
        // tile. For PreProcessed it goes to 11, 15, next to the other channels of its block.
        for (std::size_t i = 0; i < quad.size(); ++i)
            if (m_plane == Plane::All)
                write(i % 2 * columns + x, i / 2 * rows + y, i);
            else
                write(2 * x + i % 2, 2 * y + i / 2, i);
    }

    /// Writes each block as 2 x 2 pixels of the same color. Depending on the plane, also writes the mono
    /// channel as gray pixels to a separate area.
    template <typename Sample>
    void writeColors(const Quad& quad, const PixelRows& to, std::size_t x, std::size_t y, std::size_t columns,
                     std::size_t rows, std::uint32_t depth) const {
        const auto sample = [&](std::size_t channel, double gain, double balance) {
            constexpr double maxSample = std::numeric_limits<Sample>::max();
            // Samples use the low bits, so they are first shifted to the full range of the type:
            // 4095 at a depth of 12 becomes 65520. A gain of 2 would exceed 16 bits, so the value
            // is limited before the cast, which is undefined for numbers out of range.
            const double value = (quad[channel] << (8 * sizeof(Sample) - depth)) * gain * balance;
            return static_cast<Sample>(std::clamp(value, 0.0, maxSample));
        };
        // Fills 2 x 2 pixels from the given position. The array has no gaps, so its 3 or 6 bytes
        // are one pixel of the RGB format.
        const auto write = [&](std::size_t column, std::size_t row, const std::array<Sample, 3>& pixel) {
            for (std::size_t i = 0; i < 4; ++i)
                std::memcpy(to.row(row + i / 2) + (column + i % 2) * sizeof pixel, pixel.data(),
                            sizeof pixel);
        };
        write(2 * x, 2 * y,
              {sample(0, m_gains[RgbGain], m_gains[RedBalance]),
               sample(1, m_gains[RgbGain], m_gains[GreenBalance]),
               sample(2, m_gains[RgbGain], m_gains[BlueBalance])});
        if (m_plane == Plane::Rgb)
            return;
        // Mono has a gain of its own and no balance; the RGB gain doesn't affect it.
        const Sample gray = sample(3, m_gains[MonoGain], 1);
        const bool isBeside = m_plane == Plane::RgbBesideMono;
        // The gray area starts right after the colors: with 480 x 270 blocks, at column 960 if
        // beside them, otherwise at row 540.
        write(2 * (x + (isBeside ? columns : 0)), 2 * (y + (isBeside ? 0 : rows)), {gray, gray, gray});
    }

    const Plane m_plane;
    bool m_isCalibrated;
    std::string m_calibrationFile;
    FileContent<std::string, Calibration> m_calibrationContent;
    // Has no values until convert() loads it, and is used only if `m_isCalibrated` is set.
    Calibration m_calibration;
    std::array<std::size_t, 4> m_pixels; ///< position of each channel in a block
    std::array<double, std::size(gains)> m_gains{1, 1, 1, 1, 1};
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    addSelectionSetting(*info, methodName, methods[1], methods);
    info->setDescription(methodName, "Pre-Processing Method", 0);
    info->addFile(fileName, "", "Gain File", "csv");
    for (const auto& channel : channels) {
        // The default is given as text here but as an index in the constructor, so both fields of
        // `channels` count.
        info->addSelection(channel.name, channel.defaultPixel);
        for (std::size_t pixel = 0; pixel < 16; ++pixel)
            info->addSelectionValue(channel.name, pixelText(pixel).c_str());
        info->setDescription(channel.name, channel.name, 0);
    }
    addSelectionSetting(*info, planeName, planes[0], planes);
    info->setDescription(planeName, "Planes to display", 0);
    const bool isLinear = false;
    for (const char* gain : gains) {
        // The minimum is also the default. A gain of 1 leaves the values as they are.
        info->addFloatingPoint(gain, &minGain);
        info->setFloatingPointMinimum(gain, &minGain);
        info->setFloatingPointMaximum(gain, &maxGain);
        info->setFloatingPointLinear(gain, &isLinear);
    }

    // Each pair below names a choice and a setting without effect under it. mixed() doesn't use
    // the chosen pixels, and picked() doesn't use the file.
    for (const auto& channel : channels)
        info->addDependency(methodName, methods[0], channel.name);
    info->addDependency(methodName, methods[1], fileName);
    // The planes before Rgb go through writeSamples(), which applies no gains. Rgb uses all of
    // them but the one for mono.
    for (std::size_t plane = 0; plane < static_cast<std::size_t>(Plane::Rgb); ++plane)
        for (const Gain gain : {RgbGain, RedBalance, GreenBalance, BlueBalance, MonoGain})
            info->addDependency(planeName, planes[plane], gains[gain]);
    info->addDependency(planeName, planes[static_cast<std::size_t>(Plane::Rgb)], gains[MonoGain]);
}

extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new SpectralSplit(*values, host);
}
