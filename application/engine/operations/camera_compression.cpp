/*
 * Puts a lock around one compression filter and remembers whether that filter accepted the last
 * device info or data type it was given. Replacing the filter clears the acceptance, so
 * `setDeviceInfo` or `setDataType` has to succeed again before `compress` and `info` give
 * anything. `decompress`, `label` and `config` need only a filter, accepted or not.
 */
#include "application/engine/operations/camera_compression.h"

#include <boost/make_shared.hpp>

#include <algorithm>

namespace Ostrel {

void CameraCompression::setFilter(boost::shared_ptr<CompressionFilter> filter) {
    const std::lock_guard lock(m_mutex);
    m_filter = std::move(filter);
    m_isAccepted = false;
}

bool CameraCompression::setDeviceInfo(const StreamingDeviceInfo& info) {
    const std::lock_guard lock(m_mutex);
    // Each call here or to `setDataType` overwrites the previous answer, so the latest one
    // decides. Without a filter the answer is false.
    return m_isAccepted = m_filter && m_filter->setDeviceInfo(&info);
}

bool CameraCompression::setDataType(const Common::DataTypeHandle& dataType) {
    const std::lock_guard lock(m_mutex);
    return m_isAccepted = m_filter && m_filter->setDataType(dataType);
}

bool CameraCompression::isRefused() const {
    const std::lock_guard lock(m_mutex);
    // Having no filter is no refusal. A filter just set counts as refused until one of the setters
    // above succeeds.
    return m_filter && !m_isAccepted;
}

QString CameraCompression::label() const {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->label() : QString();
}

Common::BufferHandle CameraCompression::config() const {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->config() : nullptr;
}

void CameraCompression::showDialog() {
    // The dialog opens outside the lock, or other threads would wait in `compress` until the user
    // closes it. The copied pointer keeps the filter alive should `setFilter` replace it
    // meanwhile.
    boost::shared_ptr<CompressionFilter> filter;
    {
        const std::lock_guard lock(m_mutex);
        filter = m_filter;
    }
    if (filter)
        filter->showDialog(nullptr);
}

Common::CompressionInfoHandle CameraCompression::info() const {
    const std::lock_guard lock(m_mutex);
    if (!m_filter || !m_isAccepted)
        return {};
    const auto info = boost::make_shared<Common::CompressionInfo>();
    info->module = m_filter->moduleName();
    const Common::BufferHandle config = m_filter->config();
    std::copy_n(config->getData(), info->config.size(), info->config.begin());
    return info;
}

Common::FrameHandle CameraCompression::compress(const Common::FrameHandle& frame) {
    const std::lock_guard lock(m_mutex);
    return m_filter && m_isAccepted ? m_filter->compress(frame, false, nullptr) : nullptr;
}

Common::FrameHandle CameraCompression::decompress(const Common::FrameHandle& frame) {
    const std::lock_guard lock(m_mutex);
    return m_filter ? m_filter->decompress(frame) : nullptr;
}

} // namespace Ostrel
