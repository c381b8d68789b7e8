#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <QString>

#include <memory>

/// The few functions of pylon's interface that the driver baslercam needs. They use the GigE Vision and USB3
/// Vision cameras in genicam/.
namespace Pylon {

/// Describes a camera, with the names reported by the camera itself.
class CDeviceInfo {
public:
    CDeviceInfo(std::shared_ptr<GenicamCameraManager> transport, const QString& identifier);

    const QString& GetVendorName() const { return m_identity.manufacturer; }
    const QString& GetModelName() const { return m_identity.model; }
    const QString& GetSerialNumber() const { return m_identity.serial; }
    /// Returns "manufacturer model (serial number)".
    QString GetFriendlyName() const;

    /// Returns true if any driver of this program uses the camera.
    bool isInUse() const { return m_transport->isInUse(m_identifier); }

private:
    friend class IPylonDevice;

    std::shared_ptr<GenicamCameraManager> m_transport;
    QString m_identifier;
    GenicamCameraManager::Identity m_identity;
};

/// Controls the acquisition of a camera's frames. Received frames wait in the camera's stream.
class IStreamGrabber {
public:
    explicit IStreamGrabber(GenicamCameraManager& transport) : m_transport(transport) {}

    bool PrepareGrab(const Common::DataTypeHandle& dataType) { return m_transport.prepareRecordEx(dataType); }
    /// Ends the wait for a frame. Thread-safe.
    void CancelGrab() { m_transport.notifyStop(); }
    void FinishGrab() { m_transport.endRecord(); }

private:
    GenicamCameraManager& m_transport;
};

/// A camera to connect to. Must be opened and closed on the main thread.
class IPylonDevice {
public:
    explicit IPylonDevice(CDeviceInfo info) : m_info(std::move(info)) {}
    ~IPylonDevice() { Close(); }
    IPylonDevice(const IPylonDevice&) = delete;
    IPylonDevice& operator=(const IPylonDevice&) = delete;

    const CDeviceInfo& GetDeviceInfo() const { return m_info; }
    /// Throws an exception with the reason if the camera can't be connected.
    void Open();
    void Close();
    /// Also returns false if the camera no longer responds.
    bool IsOpen() const { return m_info.m_transport->canStartStreaming(); }
    IStreamGrabber GetStreamGrabber() const { return IStreamGrabber(*m_info.m_transport); }

    /// Returns the connected camera, with its features and its stream, or null if the device isn't open.
    GenicamCameraHandle camera() const { return m_info.m_transport->currentCamera(); }

private:
    const CDeviceInfo m_info;
    /// True from an attempt to open the device, even a failed one, until `Close`.
    bool m_isOpened = false;
};

} // namespace Pylon
