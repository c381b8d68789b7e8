#include "software/file_export_filters/common_qt/general_export_filter.h"

#include "common/data/video_data_type.h"
#include "common/system/raise.h"
#include "common/video_processor/unpack.h"
#include "software/file_export_filters/common_qt/image_conversion.h"
#include "software/file_export_filters/common_qt/image_settings_dialog.h"

#include <limits>

using Common::VideoFormat;

namespace {

const QString formatSetting = QStringLiteral("Format");
const QString qualitySetting = QStringLiteral("Quality");
const QString compressionSetting = QStringLiteral("Compression");

[[noreturn]] void raiseUnsupportedFormat(int format) {
    Common::raise(Common::text("Unsupported video format \"", format, "\"."));
}

/// The place among the choices; 24-bit colour stands for what isn't among them.
int choiceIndex(const std::vector<GeneralExportFilter::FormatChoice>& choices, int format) {
    int color = 0;
    for (std::size_t i = 0; i < choices.size(); ++i) {
        if (choices[i].format == format)
            return int(i);
        if (choices[i].format == GeneralExportFilter::Color24)
            color = int(i);
    }
    return color;
}

} // namespace

GeneralExportFilter::GeneralExportFilter(const Description& description, Lumetra::GenericFilter* host,
                                         const QByteArray& settings)
    : m_description(description),
      m_host(host),
      m_settings({{formatSetting, int(Color24)},
                  {qualitySetting, 50},
                  {compressionSetting, false},
                  {"Include_Header", false},
                  {"Include_Timestamp", false},
                  {"Invert", false}}) {
    m_settings.load(settings);
}

bool GeneralExportFilter::isSupportedFormat(const Common::DataTypeHandle& dataType) const {
    return Common::getVideoFormat(dataType) <= VideoFormat::Bgr32;
}

bool GeneralExportFilter::openInstance(QString, bool, Common::DataTypeHandle dataType, int) {
    if (!dataType)
        Common::raise("Empty data type.");
    if (!isSupportedFormat(dataType))
        Common::raise(Common::text("Unsupported data type \"", dataType->toString(), "\"."));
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
        names.append(option.setting);
    return names;
}

bool GeneralExportFilter::getSetting(QString name, QVariant* value, QList<QString>* choices,
                                     QVariant* minimum, QVariant* maximum, QVariant* defaultValue) {
    if (minimum)
        *minimum = {};
    if (maximum)
        *maximum = {};
    if (!settingNames().contains(name) || !m_settings.get(name, value, defaultValue))
        return false;

    if (name == formatSetting) {
        *value = choiceIndex(m_description.formats, value->toInt());
        if (defaultValue)
            *defaultValue = choiceIndex(m_description.formats, defaultValue->toInt());
        choices->clear();
        for (const FormatChoice& choice : m_description.formats)
            choices->append(choice.name);
    }
    for (const Option& option : m_description.options)
        if (name == option.setting && option.maximum) {
            if (minimum)
                *minimum = option.minimum;
            if (maximum)
                *maximum = option.maximum;
        }
    return true;
}

bool GeneralExportFilter::setSetting(QString name, QVariant value) {
    if (name == formatSetting && !m_description.formats.empty()) {
        const std::size_t index = value.toUInt();
        value = int(index < m_description.formats.size() ? m_description.formats[index].format : Color24);
    }
    return m_settings.set(name, value);
}

void GeneralExportFilter::reportError(const QString& text) const {
    if (m_host && !text.isEmpty())
        m_host->reportMessage(Lumetra::GenericFilter::Error, text, m_description.title);
}
