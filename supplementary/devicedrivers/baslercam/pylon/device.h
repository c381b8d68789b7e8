#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <QString>

#include <memory>

/// The few functions of pylon's interface that the driver baslercam needs. They use the GigE Vision and USB3
/// Vision cameras in genicam/.
namespace Pylon {

/// A camera as it introduces itself.
class CDeviceInfo {
public:
    CDeviceInfo(std::shared_ptr<GenicamCameraManager> transport, const QString& identifier);

    const QString& GetVendorName() const { return m_identity.manufacturer; }
    const QString& GetModelName() const { return m_identity.model; }
    const QString& GetSerialNumber() const { return m_identity.serial; }
    /// "maker model (serial)"
    QString GetFriendlyName() const;

    /// By any driver of this program.
    bool isInUse() const { return m_transport->isInUse(m_identifier); }

private:
    friend class IPylonDevice;

    std::shared_ptr<GenicamCameraManager> m_transport;
    QString m_identifier;
    GenicamCameraManager::Identity m_identity;
};

/// Receives the camera's pictures, which wait in its stream.
class IStreamGrabber {
public:
    explicit IStreamGrabber(GenicamCameraManager& transport) : m_transport(transport) {}

    bool PrepareGrab(const Common::DataTypeHandle& dataType) { return m_transport.prepareRecordEx(dataType); }
    /// From any thread: ends the wait for a picture.
    void CancelGrab() { m_transport.notifyStop(); }
    void FinishGrab() { m_transport.endRecord(); }

private:
    GenicamCameraManager& m_transport;
};

/// Opened and closed in the main thread.
class IPylonDevice {
public:
    explicit IPylonDevice(CDeviceInfo info) : m_info(std::move(info)) {}
    ~IPylonDevice() { Close(); }
    IPylonDevice(const IPylonDevice&) = delete;
    IPylonDevice& operator=(const IPylonDevice&) = delete;

    const CDeviceInfo& GetDeviceInfo() const { return m_info; }
    /// Raises what hinders the camera.
    void Open();
    void Close();
    /// False when it doesn't answer any more, too.
    bool IsOpen() const { return m_info.m_transport->canStartStreaming(); }
    IStreamGrabber GetStreamGrabber() const { return IStreamGrabber(*m_info.m_transport); }

    /// Its features and its stream; null: it isn't open.
    GenicamCameraHandle camera() const { return m_info.m_transport->currentCamera(); }

private:
    const CDeviceInfo m_info;
    /// From the first attempt on.
    bool m_isOpened = false;
};

} // namespace Pylon
