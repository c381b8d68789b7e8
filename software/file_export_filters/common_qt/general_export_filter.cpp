/*
 * Provides what image export filters have in common: settings, checks of the data type, conversion
 * of pixels and error messages. `openInstance` must come before `writeFrame`, because it copies
 * the settings that the conversion uses. `writeFrame` then converts the frame and passes it to
 * `writeImage`, where the derived class creates the file. The pixel format is stored as a format
 * number, but `getSetting` and `setSetting` exchange it with the caller as an index into the
 * choices of the description.
 */
#include "software/file_export_filters/common_qt/general_export_filter.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/unpack.h"
#include "software/file_export_filters/common_qt/image_conversion.h"
#include "software/file_export_filters/common_qt/image_settings_dialog.h"

#include <algorithm>
#include <limits>

using Common::VideoFormat;

namespace {

const QString formatSetting = QStringLiteral("Format");
const QString qualitySetting = QStringLiteral("Quality");
const QString compressionSetting = QStringLiteral("Compression");

// Being `noreturn`, it can end a branch of a function that must return a value, as in `convert`.
[[noreturn]] void raiseUnsupportedFormat(int format) {
    Common::raise(Common::text("Unsupported video format \"", format, "\"."));
}

/// Returns the index of the format among the choices. If it isn't one of them, returns the index of the
/// preset.
int choiceIndex(const GeneralExportFilter::Description& description, int format) {
    const auto& choices = description.formats;
    auto found = std::ranges::find(choices, format, &GeneralExportFilter::FormatChoice::format);
    // The preset is one of the choices unless the list is empty, in which case the result is 0.
    if (found == choices.end())
        found = std::ranges::find(choices, description.presetFormat(),
                                  &GeneralExportFilter::FormatChoice::format);
    return int(found - choices.begin());
}

} // namespace

GeneralExportFilter::PixelFormat GeneralExportFilter::Description::presetFormat() const {
    // 24-bit color is preferred wherever it stands in the list. Without it the first choice is the
    // preset, and an empty list also gives 24-bit color.
    const bool hasColor = std::ranges::find(formats, Color24, &FormatChoice::format) != formats.end();
    return hasColor || formats.empty() ? Color24 : formats.front().format;
}

// The order of the settings below is the layout of the stored block. Inserting or moving one would
// make existing blocks load into the wrong settings. The defaults apply until `load` accepts a
// block.
GeneralExportFilter::GeneralExportFilter(const Description& description, Lumetra::GenericFilter* host,
                                         const QByteArray& settings)
    : m_description(description),
      m_host(host),
      m_settings({{formatSetting, int(description.presetFormat())},
                  {qualitySetting, 50},
                  {compressionSetting, false},
                  {"Include_Header", false},
                  {"Include_Timestamp", false},
                  {"Invert", false}}) {
    m_settings.load(settings);
}

bool GeneralExportFilter::isSupportedFormat(const Common::DataTypeHandle& dataType) const {
    // Relies on the order of the enumerators: each format up to `Bgr32` is accepted, and those
    // after it are refused.
    return Common::getVideoFormat(dataType) <= VideoFormat::Bgr32;
}

bool GeneralExportFilter::openInstance(QString, bool, Common::DataTypeHandle dataType, int) {
    if (!dataType)
        Common::raise("Empty data type.");
    if (!isSupportedFormat(dataType))
        Common::raise(Common::text("Unsupported data type \"", dataType->toString(), "\"."));
    // Frames are converted with this copy, so a change in the settings doesn't affect them until
    // an instance is opened again.
    m_format = static_cast<PixelFormat>(m_settings.value(formatSetting).toInt());
    m_quality = m_settings.value(qualitySetting).toInt();
    m_compression = m_settings.value(compressionSetting).toBool();
    return true;
}

bool GeneralExportFilter::writeFrame(QString path, Common::FrameHandle frame, unsigned instance) {
    if (!frame)
        Common::raise("Empty frame.");
    return writeImage(path, convert(frame), instance);
}

Common::FrameHandle GeneralExportFilter::convert(const Common::FrameHandle& frame) const {
    const PixelFormat format = m_format;
    // Returns before the unpacking, so `writeImage` can receive packed pixels with this format.
    if (format == AsItComes)
        return frame;
    const Common::FrameHandle plain = Common::VideoProcessor::unpack(frame);
    switch (format) {
    case Gray8:
        return ImageConversion::toGray8(plain);
    case Gray16Shifted:
    case Gray16:
        return ImageConversion::toGray16(plain, format == Gray16Shifted);
    case Color24:
        // The derived class chooses the order of the color channels through `nativeRgbFormat`. The
        // bitmap filter, for example, asks for `Bgr24`.
        return ImageConversion::toColor(plain, 24, nativeRgbFormat());
    case Color32:
        return ImageConversion::toColor(plain, 32, nativeRgbFormat());
    case Color48:
        return ImageConversion::toColor(plain, 48, nativeRgbFormat());
    default:
        raiseUnsupportedFormat(format);
    }
}

unsigned GeneralExportFilter::bytesPerFrame(Common::DataTypeHandle dataType) {
    if (!dataType)
        Common::raise("Empty data type.");
    // Reads the stored setting instead of `m_format`, so the size is right even before an instance
    // is opened.
    const int format = m_settings.value(formatSetting).toInt();
    unsigned bytesPerPixel = 0;
    switch (format) {
    case Gray8:
        bytesPerPixel = 1;
        break;
    case Color24:
        bytesPerPixel = 3;
        break;
    case Gray16Shifted:
    case Gray16:
        bytesPerPixel = 2;
        break;
    case Color48:
        bytesPerPixel = 6;
        break;
    default:
        raiseUnsupportedFormat(format);
    }
    // Multiplied in 64 bits so that the check below sees the true size. 40000 x 40000 pixels with
    // 3 bytes each are 4,800,000,000 bytes, more than a 32-bit unsigned can hold.
    const std::uint64_t bytes =
        std::uint64_t(Common::getWidth(dataType)) * Common::getHeight(dataType) * bytesPerPixel;
    if (bytes > std::numeric_limits<unsigned>::max())
        Common::raise("The image is too large.");
    return unsigned(bytes);
}

bool GeneralExportFilter::showSettingsDialog(QWidget* parent) {
    return showImageSettingsDialog(parent, m_description, m_settings);
}

QList<QString> GeneralExportFilter::settingNames() {
    QList<QString> names;
    if (!m_description.formats.empty())
        names.append(formatSetting);
    for (const Option& option : m_description.options)
        names.append(option.label);
    return names;
}

// Accepts the label, which `settingNames` returns, as well as the name under which the value is
// stored.
const GeneralExportFilter::Option* GeneralExportFilter::findOption(const QString& name) const {
    const auto found = std::ranges::find_if(m_description.options, [&](const Option& option) {
        return name == option.label || name == option.setting;
    });
    return found == m_description.options.end() ? nullptr : &*found;
}

bool GeneralExportFilter::getSetting(QString name, QVariant* value, QList<QString>* choices,
                                     QVariant* minimum, QVariant* maximum, QVariant* defaultValue) {
    // Cleared first, so the caller gets invalid values as limits if the setting has no range.
    if (minimum)
        *minimum = {};
    if (maximum)
        *maximum = {};
    const Option* const option = findOption(name);
    if (option) {
        // The maximum marks whether an option has a range. Without one, the minimum isn't reported
        // either.
        if (minimum && option->maximum)
            *minimum = option->minimum;
        if (maximum && option->maximum)
            *maximum = option->maximum;
        return m_settings.get(option->setting, value, defaultValue);
    }
    // If the format has no choices, any stored setting can be read.
    if (m_description.formats.empty())
        return m_settings.get(name, value, defaultValue);
    if (name != formatSetting)
        return false;
    // Replaces the stored format number by its position among the choices, for the value and the
    // default alike. With the choices `Gray8` and `Color24`, a stored `Color24` is returned as 1.
    // `choices` must not be null here, unlike the limits and the default.
    m_settings.get(name, value, defaultValue);
    *value = choiceIndex(m_description, value->toInt());
    if (defaultValue)
        *defaultValue = choiceIndex(m_description, defaultValue->toInt());
    choices->clear();
    for (const FormatChoice& choice : m_description.formats)
        choices->append(choice.name);
    return true;
}

bool GeneralExportFilter::setSetting(QString name, QVariant value) {
    if (name == formatSetting && !m_description.formats.empty()) {
        // The reverse of `getSetting`: index 1 of `Gray8` and `Color24` stores `Color24`. An index
        // beyond the list, such as 7, stores the preset.
        const std::size_t index = value.toUInt();
        value = int(index < m_description.formats.size() ? m_description.formats[index].format
                                                         : m_description.presetFormat());
    }
    const Option* const option = findOption(name);
    // A name that belongs to no option is used as it is, which is how the format itself gets
    // stored.
    return m_settings.set(option ? option->setting : name, value);
}

void GeneralExportFilter::reportError(const QString& text) const {
    // Without a host there is nobody to tell, so the message is dropped.
    if (m_host && !text.isEmpty())
        m_host->reportMessage(Lumetra::GenericFilter::Error, text, m_description.title);
}
