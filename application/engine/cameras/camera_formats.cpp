/*
 * Works out the data type of a camera's frames before and after conversion, and manages the
 * camera's conversion and compression settings. The plain type comes from the driver or, without
 * one, from the recorded stream; a `CameraConversion` turns it into the converted type. Changed
 * settings are kept in `m_impl->settings` and announced by signals. The compression functions
 * share `m_impl->compression`, which must get its filter before it gets a format. A recording
 * opens a filter of its own from the module and configuration found there.
 */
#include "application/engine/application.h"
#include "application/engine/cameras/camera_impl.h"
#include "application/engine/cameras/frame_layout.h"
#include "application/engine/hosting/camera_conversion.h"
#include "application/engine/hosting/decoding_step.h"
#include "application/engine/questions.h"
#include "application/engine/status_messages.h"
#include "common/data/video_data_type.h"

#include <boost/make_shared.hpp>

#include <QCoreApplication>

#include <algorithm>
#include <utility>

// This file contains the functions for the data types, conversions and compression of a camera's frames.

namespace Ostrel {

// Data types

Common::DataTypeHandle Camera::dataType(bool converted) const {
    const Common::DataTypeHandle plain =
        m_impl->device ? m_impl->device->dataType() : recordedDataType(false);
    // The plain type is null if the camera has neither a driver nor a stream. There is nothing to
    // convert then, so null is returned even for `converted`.
    if (!converted || !plain)
        return plain;
    try {
        return m_impl->convertedType(plain, m_impl->settings.Conversion);
    } catch (...) {
        // A conversion that fails for this type doesn't fail the call. The caller gets the plain
        // type, as if no conversion were set.
        showMessage(Common::Log::Warning,
                    Common::text("The new datatype cannot work for camera ", name().toStdString(),
                                 ".  All conversions are being ignored.  Please correct or reset the "
                                 "conversion filters for the camera."));
        return plain;
    }
}

Common::DataTypeHandle Camera::recordedDataType(bool converted) const {
    const Common::DataTypeHandle plain = m_impl->stream ? m_impl->stream->dataType : nullptr;
    // Uses the conversion for exports, whereas `dataType` uses the one for the display. The two
    // results can therefore differ for the same stream.
    return converted && plain ? m_impl->convertedType(plain, exportConversionWithDecoding()) : plain;
}

Common::DataTypeHandle Camera::Impl::convertedType(const Common::DataTypeHandle& dataType,
                                                   const Common::Conversion::Sequence& conversion) const {
    return CameraConversion(key, conversion).outputDataType(dataType);
}

double Camera::bytesPerSecond() const {
    // For example, a mean size of 2,000,000 bytes at 30 frames per second gives 60,000,000. The
    // mean follows the sizes of recent frames, so the result changes while the camera runs.
    return m_impl->meanFrameSize * frameRate(true);
}

Lumetra::ExportFilter::CameraData Camera::description() const {
    // A review camera returns the description stored with its recording. The live settings below
    // would not describe those frames.
    if (m_impl->stream)
        return *m_impl->stream;
    Lumetra::ExportFilter::CameraData data;
    data.name = m_impl->settings.Name;
    data.conversion = m_impl->settings.Conversion;
    data.compression = m_impl->compression.info();
    // The type before conversion, because the conversion is listed separately in
    // `data.conversion`.
    data.dataType = dataType(false);
    data.frameRate = frameRate(true);
    return data;
}

// Conversion

Common::Conversion::Sequence Camera::conversion() const {
    return m_impl->settings.Conversion;
}

Common::Conversion::Sequence Camera::exportConversion() const {
    return m_impl->settings.ExportConversion;
}

Common::Conversion::Sequence Camera::exportConversionWithDecoding() const {
    return withDecodingStep(m_impl->settings.ExportConversion, m_impl->settings.Conversion);
}

Common::Conversion::Sequence Camera::defaultConversion() const {
    if (!m_impl->device)
        return {};
    return defaultConversionFor(m_impl->device->dataType(), m_impl->device->defaultConversionFilters());
}

// Builds the steps in the order in which they must run: packed pixels are unpacked before a color
// step reads them, and the driver's own filters come last. A packed Bayer type with one driver
// filter gives "Unpack", "debayer" and then that filter. An unpacked type that is neither Bayer
// nor YUV 4:2:2 gets the driver's filters alone. Without a data type, the sequence is empty, even
// if the driver names filters.
Common::Conversion::Sequence Camera::defaultConversionFor(const Common::DataTypeHandle& dataType,
                                                          const QStringList& driverFilters) {
    Common::Conversion::Sequence sequence;
    if (!dataType)
        return sequence;
    const Common::VideoFormat format = Common::getVideoFormat(dataType);
    if (Common::getPackType(dataType) != Common::PackType::None)
        sequence.push_back({"Unpack"});
    if (Common::isBayerFormat(format))
        sequence.push_back({"debayer"});
    if (Common::isYuv422Format(format))
        sequence.push_back({"yuvcvt"});
    for (const QString& filter : driverFilters)
        sequence.push_back({filter.toStdString()});
    return sequence;
}

void Camera::setConversion(const Common::Conversion::Sequence& conversion) {
    // This block must run before `settings.Conversion` is overwritten below, because it compares
    // the old display conversion with the one for exports. If both are {"debayer"}, both change to
    // the new sequence. If the export conversion already differs, it stays as it is.
    if (m_impl->stream && theApplication && theApplication->isReviewPerspective()) {
        // Exports use the same conversion as the display until the user chooses a different one.
        if (m_impl->settings.Conversion == m_impl->settings.ExportConversion)
            setExportConversion(conversion);
        if (!(conversion == m_impl->stream->conversion)) {
            m_impl->stream->conversion = conversion;
            emit sigRecordedConversionChanged(*m_impl->stream);
        }
    }
    m_impl->settings.Conversion = conversion;
    emit sigConversionChanged(conversion);
}

void Camera::setExportConversion(const Common::Conversion::Sequence& conversion) {
    // Returning here for an equal sequence avoids two signals, the second of which makes the
    // camera manager schedule a save.
    if (conversion == m_impl->settings.ExportConversion)
        return;
    m_impl->settings.ExportConversion = conversion;
    emit sigExportConversionChanged(shared_from_this(), conversion);
    m_impl->emitChanged();
}

// Compression

void Camera::Impl::openCompression() try {
    // A review camera passes no stored settings, since its frames were compressed with the
    // recording's configuration and not with the camera's current one.
    const auto filter = boost::make_shared<CompressionFilter>(
        StreamingDevice::makeHostHandle(device.get()), settings.CompressionFilterModule,
        stream ? nullptr : settings.CompressionFilterSettings.data());
    // The filter is set before the format, because `setFilter` clears the acceptance. A refused
    // format isn't an error here: the filter stays, and `isFormatUnsupported` returns true.
    compression.setFilter(filter);
    if (device)
        compression.setDeviceInfo(device->info());
    else if (stream)
        compression.setDataType(stream->dataType);
} catch (...) {
    // Keep the settings, because the module may be available again later.
    reportUnusableCompression();
}

void Camera::Impl::reportUnusableCompression() const {
    showMessage(Common::Log::Error,
                Common::text("Failed to load the compression filter of camera ", settings.Name.toStdString(),
                             ". ", Common::currentExceptionText(),
                             stream ? " Its frames can't be shown." : " It records without compression."));
}

// Returns null if the recording isn't to be compressed: without an accepted filter, without a
// driver, or after a failure, which is reported. The error raised below for a refused format is
// caught by this function's own handler, so it doesn't reach the caller.
std::unique_ptr<CompressionFilter> Camera::openCompressor(const Common::DataTypeHandle& type) const try {
    const Common::CompressionInfoHandle info = m_impl->compression.info();
    if (!info || !m_impl->device)
        return nullptr;
    auto filter = std::make_unique<CompressionFilter>(StreamingDevice::makeHostHandle(m_impl->device.get()),
                                                      info->module, info->config.data());
    const StreamingDeviceInfo block = m_impl->device->info();
    // The driver's description of its images is more detailed, but the images may have changed since `type`
    // was determined.
    if (!(haveSameLayout(type, m_impl->device->dataType()) ? filter->setDeviceInfo(&block)
                                                           : filter->setDataType(type)))
        Common::raiseUnlogged("It refuses the camera's images.");
    return filter;
} catch (...) {
    m_impl->reportUnusableCompression();
    return nullptr;
}

QString Camera::compressionFilterModule() const {
    return m_impl->settings.CompressionFilterModule;
}

QString Camera::compressionFilterName() const {
    const QString label = m_impl->compression.label();
    return label.isEmpty() ? QStringLiteral("No compression") : label;
}

void Camera::setCompressionFilter(const QString& module) {
    if (module == m_impl->settings.CompressionFilterModule)
        return;
    // The new filter is constructed before `setFilter` is called. If its module can't be loaded,
    // the previous filter and the stored module name both remain in use.
    try {
        m_impl->compression.setFilter(boost::make_shared<CompressionFilter>(
            StreamingDevice::makeHostHandle(m_impl->device.get()), module, nullptr));
    } catch (...) {
        Questions::instance().warn(QCoreApplication::applicationName(),
                                   "Failed to set compression filter!\n\n" +
                                       QString::fromStdString(Common::currentExceptionText()));
        return;
    }
    // A refused format only causes a warning. The module is still selected and stored, but `info`
    // returns null, so recordings stay uncompressed until the filter accepts a format. Without a
    // driver, the format counts as refused.
    const bool isAccepted = m_impl->device && m_impl->compression.setDeviceInfo(m_impl->device->info());
    m_impl->settings.CompressionFilterModule = module;
    m_impl->keepCompressionConfig();
    m_impl->emitChanged();
    if (!isAccepted)
        showMessage(Common::Log::Warning, Common::text("The compression filter '", module.toStdString(),
                                                       "' does not support the current datatype for camera ",
                                                       name().toStdString()));
}

void Camera::clearCompressionFilter() {
    if (m_impl->settings.CompressionFilterModule.isEmpty())
        return;
    m_impl->compression.setFilter(nullptr);
    m_impl->settings.CompressionFilterModule.clear();
    m_impl->emitChanged();
}

void Camera::configureCompressionFilter() {
    m_impl->compression.showDialog();
    // The user may have changed a setting that decides whether the filter accepts the camera's format.
    if (m_impl->device)
        m_impl->compression.setDeviceInfo(m_impl->device->info());
    // `keepCompressionConfig` returns true whenever the filter has a configuration, so closing the
    // dialog without a change also emits `sigChanged`.
    if (m_impl->keepCompressionConfig())
        m_impl->emitChanged();
}

bool Camera::Impl::keepCompressionConfig() {
    // Without a configuration, the stored bytes stay as they were.
    const Common::BufferHandle config = compression.config();
    if (config)
        std::copy_n(config->getData(), settings.CompressionFilterSettings.size(),
                    settings.CompressionFilterSettings.begin());
    return config != nullptr;
}

} // namespace Ostrel
