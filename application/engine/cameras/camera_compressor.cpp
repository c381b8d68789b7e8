/*
 * Guards one compression filter with a mutex and remembers whether it accepted the last format it
 * was given. Setting a filter clears that mark, so a format has to be passed in again before
 * `info` describes the compression. Decompression, the label and the configuration need just the
 * filter, not its acceptance.
 */
#include "application/engine/cameras/camera_compressor.h"

#include "interfaces/device_data_type.h"

#include <boost/make_shared.hpp>

#include <algorithm>

namespace Ostrel {

void CameraCompressor::setFilter(boost::shared_ptr<CompressionFilter> filter) {
    const std::lock_guard lock(m_mutex);
    m_filter = std::move(filter);
    m_isAccepted = false;
}

bool CameraCompressor::setDeviceInfo(const StreamingDeviceInfo& info) {
    const std::lock_guard lock(m_mutex);
    // The data type goes first. If the filter refuses it, `&&` ends the chain and the filter
    // doesn't get the driver's description.
    return m_isAccepted =
               m_filter && m_filter->setDataType(dataTypeFromInfo(info)) && m_filter->setDeviceInfo(&info);
}

bool CameraCompressor::setDataType(const Common::DataTypeHandle& dataType) {
    const std::lock_guard lock(m_mutex);
    return m_isAccepted = m_filter && m_filter->setDataType(dataType);
}

bool CameraCompressor::isFormatUnsupported() const {
    const std::lock_guard lock(m_mutex);
    return m_filter && !m_isAccepted;
}

QString CameraCompressor::label() const {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->label() : QString();
}

Common::BufferHandle CameraCompressor::config() const {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->config() : nullptr;
}

void CameraCompressor::showDialog() {
    // This copy keeps the filter alive if `setFilter` replaces it while the dialog is open.
    boost::shared_ptr<CompressionFilter> filter;
    {
        const std::lock_guard lock(m_mutex);
        filter = m_filter;
    }
    if (filter)
        filter->showDialog(nullptr);
}

Common::CompressionInfoHandle CameraCompressor::info() const {
    const std::lock_guard lock(m_mutex);
    if (!m_filter || !m_isAccepted)
        return {};
    const auto info = boost::make_shared<Common::CompressionInfo>();
    info->module = m_filter->moduleName();
    if (const Common::BufferHandle config = m_filter->config())
        std::copy_n(config->getData(), info->config.size(), info->config.begin());
    return info;
}

Common::FrameHandle CameraCompressor::decompress(const Common::FrameHandle& frame) {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->decompress(frame) : nullptr;
}

} // namespace Ostrel
