#pragma once

#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"
#include "supplementary/devicedrivers/genicam/usb3/usb_device_manager.h"

#include <atomic>
#include <future>
#include <memory>
#include <mutex>

class U3VCamera;

/// The USB3 Vision cameras that are plugged in, and the one of them that a device uses. A camera's
/// identifier is its serial number.
class U3VCameraManager : public GenicamCameraManager {
    Q_OBJECT

public:
    explicit U3VCameraManager(CameraServices& services);
    ~U3VCameraManager() override;

    QStringList deviceList(QStringList* displayNames = nullptr) override;
    Identity identity(const QString& identifier) override;

    GenicamCameraHandle connectCamera(const QString& identifier, const void* settings) override;
    GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) override;
    GenicamCameraHandle currentCamera(void* settings = nullptr) const override;
    QString currentIdentifier(Description* description = nullptr) const override;
    QString displayName(const QString& name) override;

    void forceIP(const QString&, const QString&, std::uint64_t) override {}
    void multicast(const QString&, const QString&) override {}

    /// Starts the acquisition anew.
    void forceReconnection(const QString& identifier) override;
    void settingsDialogCreated(bool created) override;
    bool isUsb3Vision() const override { return true; }
    int cameraBufferSize() const override;

    bool canStartStreaming() const override;

public slots:
    /// Its pictures have stopped: it is lost, or its acquisition must start anew.
    void onStartReconnectThread(QString cameraIdentifier, bool isStartingUp) override;

    // From the settings page; `settings` is a `U3VConfig` or null.

    void onCameraSettingsChanged(QString identifier, bool restartsAcquisition, bool isOtherCamera,
                                 void* settings);
    // What the camera's stream endpoint says to that goes to the verbose log.
    void onClearHalt(QString identifier);
    void onSetHalt(QString identifier);
    void onGetHaltStatus(QString identifier);
    void onForceReconnection();

private:
    std::shared_ptr<U3VCamera> camera() const;
    std::shared_ptr<U3VCamera> makeCamera(const QString& identifier);
    void release();
    void restart(const std::shared_ptr<U3VCamera>& camera);
    void setLost();
    void requestHalt(const QString& identifier, std::uint8_t request, const QString& done,
                     const QString& failed);
    /// False: that camera isn't there, and nothing changes.
    bool applySettings(const QString& identifier, const U3VConfig* settings, bool renewWidget);

    USBDeviceManager m_devices;

    // The main thread's own.
    QString m_identifier;
    QString m_displayName;
    /// A new start of the acquisition, in a thread of its own.
    std::future<void> m_restart;

    /// It must be connected anew, even if its device is there.
    std::atomic<bool> m_isLost = false;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    std::shared_ptr<U3VCamera> m_camera;
    /// In force.
    U3VConfig m_settings;
};
