#pragma once

#include "supplementary/devicedrivers/genicam/transport_manager.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device_manager.h"

#include <future>
#include <memory>

class U3VCamera;

/// Finds the USB3 Vision cameras that are plugged in, and connects to one of them. A camera's identifier is
/// its serial number.
class U3VCameraManager : public TransportManager {
    Q_OBJECT

public:
    explicit U3VCameraManager(CameraServices& services);
    ~U3VCameraManager() override;

    using GenicamCameraManager::deviceList;
    QStringList deviceList(QStringList* displayNames, const SearchOptions& options) override;
    Identity identity(const QString& identifier) override;

    GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) override;
    QString currentIdentifier(DeviceInformation* deviceInformation = nullptr) const override;

    void forceIP(const QString&, const QString&, std::uint64_t) override {}
    void multicast(const QString&, const QString&) override {}

    /// Restarts the acquisition.
    void forceReconnection(const QString& identifier) override;
    void settingsDialogCreated(bool created) override;
    bool isUsb3Vision() const override { return true; }
    int cameraBufferSize() const override;

    bool canStartStreaming() const override;

public slots:
    /// Called when there are no more pictures. Restarts the acquisition, or reports that the camera is
    /// disconnected.
    void onStartReconnectThread(QString cameraIdentifier, bool isStartingUp) override;

    // From the settings page; `settings` is a `U3VConfig` or null.

    void onCameraSettingsChanged(QString identifier, bool restartsAcquisition, bool isOtherCamera,
                                 void* settings);
    // The functions about the halt of the stream's endpoint write the camera's reply to the verbose log.
    void onClearHalt(QString identifier);
    void onSetHalt(QString identifier);
    void onGetHaltStatus(QString identifier);
    void onForceReconnection();

private:
    std::shared_ptr<U3VCamera> camera() const;
    GenicamCameraHandle makeCamera(const QString& identifier) override;
    GigeConfig* takeSettings(const void* settings) override;
    void release() override;
    void restart(const std::shared_ptr<U3VCamera>& camera);
    void setDisconnected();
    void requestHalt(const QString& identifier, std::uint8_t request, const QString& done,
                     const QString& failed);
    /// Returns false without changing anything if this camera isn't plugged in.
    bool applySettings(const QString& identifier, const U3VConfig* settings, bool renewWidget);

    USBDeviceManager m_devices;

    /// A restart of the acquisition on a separate thread. Main thread only.
    std::future<void> m_restart;
};
