/*
 * Corrects monochrome and Bayer frames with a gain and an offset for each pixel, then replaces the
 * defective pixels by the mean of their neighbors. `convert` gets the content of the selected
 * files and, when the format of the frames changes, lets `prepareFor` fit it to this format.
 * Everything that the loop over the rows needs is then in `m_gain`, `m_offset`, `m_darkLevel` and
 * `m_defects`. The exported functions at the end declare the three file settings and create the
 * filter.
 */
#include "common/system/raise.h"
#include "common/video_processor/nuc_conversion.h"
#include "common/video_processor/nuc_rows.h"
#include "common/video_processor/pixel_rows.h"
#include "common/video_processor/row_bands.h"
#include "software/conversion_filters/common/file_content.h"
#include "software/conversion_filters/common/pixel_filter.h"
#include "software/conversion_filters/nuccvt/calibration_files.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace Common::ConversionFilter {

namespace {

using namespace VideoProcessor;

// The name identifies the setting both when it is declared and when `pathOf` reads it.
struct FileSetting {
    const char* name;
    const char* label;
    const char* extension;
    const char* description;
};
constexpr FileSetting gainSetting{"Gain", "Gain File", "gdf",
                                  "The full path to the file containing the sensor gain data"};
constexpr FileSetting offsetSetting{"Offset", "Offset File", "shf",
                                    "The full path to the file containing the sensor offset data"};
constexpr FileSetting defectSetting{"Sensor Defect", "Sensor Defect File", "sdf",
                                    "The full path to the file containing the sensor defect data"};

// `PixelWords` keeps only a pointer to its text, so these need to exist as long as the filters.
constexpr char invalidGain[] = "Invalid gain frame", invalidOffset[] = "Invalid shading frame";

std::string pathOf(SettingValues& values, const FileSetting& setting) {
    // Starts empty, so that the path is empty if no text is written to it.
    char path[SettingValues::textSize] = "";
    values.getString(setting.name, path);
    return path;
}

} // namespace

/// Corrects the differences between a sensor's pixels, using its calibration files, and replaces defective
/// pixels.
class NucCvt : public PixelFilter {
public:
    // Only the paths are taken from `values`. The files are read when `convert` asks for them, so
    // errors in them appear with the frames and not here. The order of the paths must be that of
    // the members of `Paths`.
    NucCvt(SettingValues& values, boost::shared_ptr<GenericConversionFilter> host)
        : PixelFilter(PlainPixels::Monochrome | PlainPixels::Bayer, std::move(host)),
          m_paths{pathOf(values, gainSetting), pathOf(values, offsetSetting), pathOf(values, defectSetting)} {
    }

private:
    /// A path is empty if no file is selected.
    struct Paths {
        std::string gain, offset, defects;
        auto operator<=>(const Paths&) const = default;
    };
    // A handle is null if no file is selected. A selected defect file that doesn't exist gives a
    // handle to an empty list instead.
    struct Files {
        Nuc::CalibrationImageHandle gain, offset;
        Nuc::SensorDefectsHandle defects;
    };
    static Files read(const Paths& paths) {
        Files files;
        if (!paths.offset.empty())
            files.offset = Nuc::readCalibrationImage(paths.offset, invalidOffset);
        if (!paths.gain.empty())
            files.gain = Nuc::readCalibrationImage(paths.gain, invalidGain);
        if (!paths.defects.empty())
            files.defects = Nuc::readSensorDefects(paths.defects);
        return files;
    }

    /// The gain or the offset of each pixel.
    struct PixelWords {
        const char* invalidText;
        /// Used for all pixels if there is no file.
        std::uint16_t neutral;

        Nuc::CalibrationImageHandle image{}; ///< for the current format of the frames
        // One row is enough, because `row` returns it for each y.
        std::vector<std::uint16_t> neutralRow{};

        // Must succeed before `row` is used, because `row` doesn't check y and relies on the image
        // having exactly the size of the frames.
        void prepareFor(const DataTypeHandle& type, const Nuc::CalibrationImageHandle& file) {
            neutralRow.assign(getWidth(type), neutral);
            image = file ? Nuc::imageForFrames(file, type) : nullptr;
            if (image && (image->width != getWidth(type) || image->height != getHeight(type)))
                raise(invalidText);
        }
        // The pointer is valid until the next call of `prepareFor`.
        const std::uint16_t* row(std::size_t y) const {
            return image ? &image->words[y * image->width] : neutralRow.data();
        }
    };

    std::optional<PlainPixels> accepts(const DataTypeHandle& type) const override {
        return Nuc::isSupportedDataType(type) ? PixelFilter::accepts(type) : std::nullopt;
    }

    FrameHandle convert(const FrameHandle& in, const DataTypeHandle& type,
                        const PlainPixels& pixels) override {
        // An exception from reading the files leaves `convert` here, outside the `try` block, so
        // it isn't kept in `m_failure`.
        const Files& files = m_files.get(m_paths, read);
        if (!m_preparedFor || !m_preparedFor->equals(type)) {
            // Set before preparing, so that a failure isn't followed by another attempt with each
            // frame. The next attempt is made when the format changes.
            m_preparedFor = type;
            m_failure.clear();
            try {
                prepareFor(in, files);
            } catch (...) {
                m_failure = currentExceptionText();
            }
        }
        // The first failure was logged. Don't log it again with every frame.
        if (!m_failure.empty())
            raiseUnlogged(m_failure);

        const FrameHandle result = newFrame(in, type);
        const std::size_t width = getWidth(type);
        const PixelRows from = pixelRows(in, pixels.bytes()), to = pixelRows(result, pixels.bytes());
        const NucCorrection correction(pixels.depth, m_darkLevel);
        // The offset words are stored as unsigned but used as signed numbers: 0xFFFF is -1.
        forEachRow(getHeight(type), width * pixels.bytes(), [&](std::size_t y) {
            correctRow(from.row(y), to.row(y), width, m_gain.row(y),
                       reinterpret_cast<const std::int16_t*>(m_offset.row(y)), correction);
        });
        // This has to wait until the rows are done, because the mean is taken from corrected
        // pixels in the result.
        for (const Nuc::Position& defect : m_defects)
            replace(*result, defect, pixels.kind == PlainPixels::Bayer ? 2 : 1);
        return result;
    }

    void prepareFor(const FrameHandle& frame, const Files& files) {
        const DataTypeHandle type = frame->getDataType();
        // The offset comes first, because the dark level below is taken from its image.
        m_offset.prepareFor(type, files.offset);
        m_gain.prepareFor(type, files.gain);
        // Remains 0 unless the offset file has a positive dark level. That level loses its
        // fraction, so 12.7 becomes 12, and is limited to the range of 32 bits.
        m_darkLevel = 0;
        // If a gain file is used in place of the offset file, it has no dark level.
        if (m_offset.image && m_offset.image->darkLevel > 0 && !m_paths.offset.ends_with(".gdf"))
            m_darkLevel = std::trunc(
                std::min<double>(m_offset.image->darkLevel, std::numeric_limits<std::uint32_t>::max()));
        m_defects.clear();
        if (files.defects)
            m_defects = Nuc::defectsForFrames(*files.defects, type);
        // Checking here, once for each format, turns a bad position into the failure that
        // `convert` remembers.
        for (const auto& [x, y] : m_defects)
            frame->getPixel(x, y); // throws if the position is outside the frame
    }

    /// Replaces a pixel by the mean of the pixels at this distance. In Bayer frames, these have the same
    /// color.
    static void replace(Frame& frame, const Nuc::Position& defect, std::uint32_t distance) {
        const std::uint32_t width = getWidth(frame.getDataType()), height = getHeight(frame.getDataType());
        std::uint32_t sum = 0, count = 0;
        // Positions before the first column or row become very large numbers, because they are unsigned.
        for (const std::uint32_t y : {defect.y - distance, defect.y, defect.y + distance})
            for (const std::uint32_t x : {defect.x - distance, defect.x, defect.x + distance})
                if (x < width && y < height && (x != defect.x || y != defect.y)) {
                    // There are at most eight neighbors. Even with 16-bit samples, their sum is no
                    // more than 8 * 65535 = 524280.
                    sum += frame.getPixel(x, y);
                    ++count;
                }
        // At the edges, fewer neighbors count: in a corner, 100, 101 and 103 give 304 / 3 = 101. A
        // frame too small to have a neighbor at this distance keeps the pixel as it is.
        if (count > 0)
            frame.setPixel(defect.x, defect.y, sum / count);
    }

    const Paths m_paths;
    FileContent<Paths, Files> m_files;
    // Without a file, pixels get the unity gain and the offset 0.
    PixelWords m_gain{invalidGain, Nuc::unityGain}, m_offset{invalidOffset, 0};
    std::vector<Nuc::Position> m_defects; ///< in the current format of the frames
    double m_darkLevel = 0;

    DataTypeHandle m_preparedFor;
    // Why `prepareFor` failed for the format in `m_preparedFor`, or empty if it succeeded.
    std::string m_failure;
};

} // namespace Common::ConversionFilter

using namespace Common::ConversionFilter;

extern "C" Q_DECL_EXPORT void qvGetConversionFilterSettingsInfo(SettingsInfo* info) {
    for (const FileSetting& setting : {gainSetting, offsetSetting, defectSetting}) {
        info->addFile(setting.name, "", setting.label, setting.extension);
        info->setDescription(setting.name, setting.description, 0);
    }
}

// The caller owns the returned filter. `values` is needed only during this call, because the
// filter copies the paths.
extern "C" Q_DECL_EXPORT Interface*
qvOpenConversionFilterEx(SettingValues* values, boost::shared_ptr<Common::GenericConversionFilter> host,
                         void* /*context*/) {
    return new NucCvt(*values, host);
}
