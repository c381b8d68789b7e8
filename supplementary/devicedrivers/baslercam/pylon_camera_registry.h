#pragma once

#include "supplementary/devicedrivers/baslercam/pylon/tl_factory.h"
#include "supplementary/devicedrivers/common/problem.h"
#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"

#include <memory>
#include <mutex>
#include <optional>

/// Finds the GigE Vision and USB3 Vision cameras for the driver baslercam, and connects to one of them. Both
/// transports are used through the classes in pylon/. A camera's identifier is its serial number.
class PylonCameraRegistry : public GenicamCameraManager {
    Q_OBJECT

public:
    explicit PylonCameraRegistry(CameraServices& services);
    ~PylonCameraRegistry() override;

    using GenicamCameraManager::deviceList;
    QStringList deviceList(QStringList* displayNames, const SearchOptions& options) override;
    Identity identity(const QString& identifier) override;
    bool isInUse(const QString& identifier) const override;
    bool isPylon() const override { return true; }

    GenicamCameraHandle connectCamera(const QString& identifier, const void* settings) override;
    GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) override;
    GenicamCameraHandle currentCamera() const override;
    QString currentIdentifier(DeviceInformation* deviceInformation = nullptr) const override;
    /// Returns why the configured camera isn't connected. Main thread only.
    DeviceDriver::Problem problem() const;

    void forceIP(const QString&, const QString&, std::uint64_t) override {}
    void multicast(const QString&, const QString&) override {}
    /// Does nothing, because the driver searches for a missing camera anyway.
    void forceReconnection(const QString&) override {}
    void settingsDialogCreated(bool created) override;

    bool canStartStreaming() const override;
    /// Not supported, because the driver fills the host's buffers itself.
    bool prepareRecord(void**, int, int) override { return false; }
    bool prepareRecordEx(const Common::DataTypeHandle& dataType) override;
    bool endRecord() override;
    void notifyStop() override;

public slots:
    void onStartReconnectThread(QString, bool) override {}

private:
    using Device = std::shared_ptr<Pylon::IPylonDevice>;

    std::optional<Pylon::CDeviceInfo> find(const QString& serial) const;
    void replaceDevice(Device device);
    Device device() const;
    void onCameraSettingsChanged(const QString& identifier, bool restartsAcquisition, bool isOtherCamera);

    const Pylon::CTlFactory m_factory;
    /// The error from the camera or its transport if the camera couldn't be opened. Main thread only.
    QString m_openError;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    Pylon::DeviceInfoList m_devices;
    Device m_device;
};
