/*
 * Connects and disconnects a camera through the transport that found it, and turns a failed
 * connection into an exception.
 */
#include "supplementary/devicedrivers/baslercam/pylon/device.h"

#include <stdexcept>
#include <utility>

namespace Pylon {

// The identity must come from the member, as the parameter has been moved from by then.
CDeviceInfo::CDeviceInfo(std::shared_ptr<GenicamCameraManager> transport, const QString& identifier)
    : m_transport(std::move(transport)),
      m_identifier(identifier),
      m_identity(m_transport->identity(identifier)) {}

QString CDeviceInfo::GetFriendlyName() const {
    return QString("%1 %2 (%3)").arg(GetVendorName(), GetModelName(), GetSerialNumber());
}

void IPylonDevice::Open() {
    // Set before connecting, so that Close also cleans up after a failed attempt.
    m_isOpened = true;
    if (!m_info.m_transport->connectCamera(m_info.m_identifier, nullptr))
        throw std::runtime_error(m_info.m_transport->connectError().toStdString());
}

void IPylonDevice::Close() {
    // Disconnect the transport only once, because another device may be using it by now.
    if (std::exchange(m_isOpened, false))
        m_info.m_transport->connectCamera({}, nullptr);
}

} // namespace Pylon
