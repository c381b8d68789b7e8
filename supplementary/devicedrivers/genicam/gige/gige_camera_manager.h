#pragma once

#include "supplementary/devicedrivers/genicam/gige/gige_discovery.h"
#include "supplementary/devicedrivers/genicam/gige/gige_port.h"
#include "supplementary/devicedrivers/genicam/transport_manager.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

class GigeCamera;

/// Finds the GigE Vision cameras on the network, and connects to one of them. A camera's identifier is its
/// MAC address as a decimal number.
class GigeCameraManager : public TransportManager {
    Q_OBJECT

public:
    explicit GigeCameraManager(CameraServices& services);
    ~GigeCameraManager() override;

    /// Cameras that can't be reached at their current IP address come last.
    using GenicamCameraManager::deviceList;
    QStringList deviceList(QStringList* displayNames, const SearchOptions& options) override;
    Identity identity(const QString& identifier) override;

    GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) override;
    QString currentIdentifier(DeviceInformation* deviceInformation = nullptr) const override;

    void forceIP(const QString& address, const QString& subnet, std::uint64_t key) override;
    void multicast(const QString& address, const QString& port) override;

    void forceReconnection(const QString& identifier) override;
    void settingsDialogCreated(bool created) override;
    bool isGigeVision() const override { return true; }

    void reconnect(const QString& identifier, bool addressChanged) override;

public slots:
    void onStartReconnectThread(QString cameraIdentifier, bool isStartingUp) override;

    // From the settings page; `settings` is a `GigeConfig`.

    void onCameraSettingsChanged(QString identifier, bool restartsAcquisition, bool isOtherCamera,
                                 void* settings);
    void onApplyForceIP(QString address, QString subnet, quint64 key, bool isApplied);
    void onForceIPCheckStateChanged(bool isOn, QString address, QString subnet);
    void onLogFrameDropsStateChanged(bool isOn);
    void onHeartbeatTimeoutValueChanged(int milliseconds);
    void onMulticast(bool isOn, QString address, QString port, bool isApplied);

private:
    using Devices = std::map<std::uint64_t, gige_device_info_t>;

    // Finding cameras
    Devices options(const SearchOptions& options);
    std::optional<gige_device_info_t> findDevice(const QString& identifier);
    void applyForcedAddress(const QString& identifier);
    void changeAddress(const gige_device_info_t& device, const QHostAddress& address,
                       const QHostAddress& subnet);

    // The connection
    GigeConfig* takeSettings(const void* settings) override;
    GenicamCameraHandle makeCamera(const QString& identifier) override;
    std::shared_ptr<GigeCamera> openCamera(const gige_device_info_t& device);
    void release() override;
    std::shared_ptr<GigeCamera> camera() const;
    GenicamCameraHandle cameraToArm() override;

    // Changes by the user
    GigeConfig& storedSettings() { return services().config().gige; }
    void applySettings(const QString& identifier, const GigeConfig* settings, bool renewWidget);
    void storeForcedAddress(bool isOn, const QString& address, const QString& subnet);
    bool isMulticastAllowed(const QHostAddress& address, int port) const;

    // Main thread only.
    /// The current settings. The managers of other cameras read them, too.
    GigeConfig m_settings;
    std::optional<gige_device_info_t> m_device;
    /// Kept for the next connection, because the camera identifies the program that controls it by the socket
    /// of this port.
    std::shared_ptr<GigePort> m_port;
    bool m_hasReportedAddressError = false;
    /// A camera, and the IP address that it didn't accept.
    std::optional<std::pair<std::uint64_t, QHostAddress>> m_rejectedAddress;

    mutable std::mutex m_mutex;
    /// Protected by `m_mutex`.
    Devices m_devices;
};
