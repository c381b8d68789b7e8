#pragma once

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/common/source_lock.h"
#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/genicam_camera.h"

#include <QObject>
#include <QStringList>

#include <array>
#include <map>
#include <memory>

using GenicamCameraHandle = std::shared_ptr<GenicamCamera>;

/// Finds cameras, connects to one of them and controls its acquisition. Each camera of the program has its
/// own manager. `TransportManager` is the base class of the managers for GigE Vision and USB3 Vision.
///
/// Main thread only, unless the comment of a function says otherwise. Finding a camera and connecting to it
/// can take seconds. The main thread continues to process events in the meantime, except for user input (see
/// `runProcessingEvents`), so that the pictures of other cameras don't freeze.
class GenicamCameraManager : public QObject {
    Q_OBJECT

public:
    /// Manufacturer, model, version, an additional line of text, the IP addresses of the camera and of this
    /// computer, and the version of the GigE Vision standard. Unknown values are empty.
    using DeviceInformation = std::array<QString, 7>;

    explicit GenicamCameraManager(CameraServices& services);
    ~GenicamCameraManager() override;

    // Finding cameras

    struct SearchOptions {
        /// Identifier or serial number of a camera. The search ends as soon as this camera has replied. If
        /// this is empty, the search includes all cameras.
        QString wanted{};
        /// If true, the search doesn't wait for cameras that are slow to reply.
        bool skipsSlowCameras = false;
    };
    /// Searches for cameras and returns their identifiers. If `displayNames` isn't null, it receives the
    /// names to show to the user, in the same order. Thread-safe.
    virtual QStringList deviceList(QStringList* displayNames, const SearchOptions& options) = 0;
    QStringList deviceList(QStringList* displayNames = nullptr) { return deviceList(displayNames, {}); }
    struct Identity {
        QString manufacturer, model, serial;
    };
    /// Returns information about a camera that was found in the last search.
    virtual Identity identity(const QString& identifier) = 0;

    // The connected camera. `settings` points to the transport's part of the configuration block,
    // `GigeConfig` or `U3VConfig`. If it is null, the stored settings are used.

    /// Disconnects the current camera, and connects to the one called `identifier`. If this fails, reports
    /// the reason to the user and returns null. If `identifier` is empty, only disconnects.
    virtual GenicamCameraHandle connectCamera(const QString& identifier, const void* settings) = 0;
    /// Connects to the camera again, with new settings.
    virtual GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) = 0;
    /// Returns null if no camera is connected. Thread-safe.
    virtual GenicamCameraHandle currentCamera() const = 0;
    virtual QString currentIdentifier(DeviceInformation* deviceInformation = nullptr) const = 0;
    /// Stores `name` unless it is empty, and returns the stored name.
    const QString& displayName(const QString& name);

    // Only for GigE Vision. Other managers ignore these calls.

    virtual void forceIP(const QString& address, const QString& subnet, std::uint64_t key) = 0;
    virtual void multicast(const QString& address, const QString& port) = 0;

    /// Makes sure that the camera is searched for and connected again. Called when the user selects it
    /// although it is disconnected. Doesn't wait for the result.
    virtual void forceReconnection(const QString& identifier) = 0;
    /// Called when a settings page has been created. Connects its signals to this manager.
    virtual void settingsDialogCreated(bool created) = 0;

    virtual bool isGigeVision() const { return false; }
    virtual bool isUsb3Vision() const { return false; }
    /// Returns true for cameras of the driver baslercam, which can have either transport. The settings page
    /// then doesn't show the settings of the transport and some features.
    virtual bool isPylon() const { return false; }
    /// Returns the maximum transfer size that the user can set, in bytes. 0 if the transport has no such
    /// setting, or if no camera is connected.
    virtual int cameraBufferSize() const { return 0; }

    // Acquisition

    /// Returns false while the camera is disconnected.
    virtual bool canStartStreaming() const { return true; }
    /// Starts the acquisition into buffers of the host.
    virtual bool prepareRecord(void** hostBuffers, int count, int frameSize);
    /// Starts the acquisition into new frames, which are handed over to the host.
    virtual bool prepareRecordEx(const Common::DataTypeHandle& dataType);
    virtual bool endRecord();
    virtual void reconnect(const QString& /*identifier*/, bool /*addressChanged*/) {}
    /// Ends the wait for a frame. Later waits also end immediately, until the camera is started again.
    /// Thread-safe.
    virtual void notifyStop();
    /// Call this with true before fetching a frame, and with false afterwards. The camera isn't changed in
    /// the meantime. Returns false if the camera is being changed now. Called on the host's acquisition
    /// thread.
    bool setRecordFrameInProgress(bool inProgress);
    /// Returns true while the camera is being changed. The main thread may process events during this time,
    /// but they must not start anything that uses the camera.
    bool isChangingCamera() const { return m_sourceLock.isSourceChanging(); }

    CameraServices& services() const { return m_services; }
    void logToHost(CameraServices::Severity severity, const QString& title, const QString& text);
    /// Returns the reason why the camera couldn't be connected the last time, or an empty string if it was
    /// connected. Main thread only.
    const QString& connectError() const { return m_connectError; }
    bool isDriverOpenFinished() const { return m_services.isDriverOpenFinished(); }
    bool streamingDebugEnabled() const { return m_services.settings().streamingDebug; }

    /// Returns the index of the tab that was last opened on the settings page, or -1 if there was none yet.
    int lastTabIndex() const { return m_lastTabIndex; }
    void setLastTabIndex(int index) { m_lastTabIndex = index; }
    /// Returns the feature last selected on the page "Advanced", or an empty string if there was none yet.
    const QString& lastSelectedFeature() const { return m_lastSelectedFeature; }
    void setLastSelectedFeature(const QString& name) { m_lastSelectedFeature = name; }
    /// Returns true if the user has changed network settings, such as an IP address, without applying them.
    bool networkSettingsPending() const { return m_networkSettingsPending; }
    void setNetworkSettingsPending(bool pending) { m_networkSettingsPending = pending; }
    /// Returns the user set that is loaded when the camera is opened, or -1 if there is none.
    std::int64_t startupUserSet() const;
    void setStartupUserSet(std::int64_t userSet);

    // The cameras in use in this process. The drivers genicam and baslercam share this list, so that no
    // camera is opened twice. It contains the settings of each GigE Vision camera, and null for USB3 Vision
    // cameras. Thread-safe.

    static void registerCameraInUse(const QString& identifier, GigeConfig* settings);
    static void unregisterCameraInUse(const QString& identifier);
    static bool isCameraInUse(const QString& identifier);
    /// Returns true if a camera from this manager's `deviceList` is in use. The identifiers there can differ
    /// from those that `isCameraInUse` expects.
    virtual bool isInUse(const QString& identifier) const { return isCameraInUse(identifier); }
    static std::map<QString, GigeConfig*> camerasInUse(bool usb3VisionOnly);

signals:
    /// The camera was started, or its acquisition has ended.
    void sigCameraStateChanged(bool isArmed);
    /// The camera was disconnected. `canStartStreaming` returns false until it is connected again.
    void sigCameraDisconnected();

public slots:
    /// Called when the connected camera no longer responds or sends pictures.
    virtual void onStartReconnectThread(QString cameraIdentifier, bool isStartingUp) = 0;

protected:
    /// Must exist while the camera or its stream is being replaced. Ends the acquisition thread's wait for a
    /// frame, and keeps it from fetching another one until the replacement is complete.
    struct CameraChange : DeviceDriver::SourceLock::SourceChange {
        explicit CameraChange(GenicamCameraManager& manager)
            : DeviceDriver::SourceLock::SourceChange(manager.m_sourceLock, [&] { manager.notifyStop(); }) {}
    };

    /// Returns the connected camera, after applying settings that it needs before it starts.
    virtual GenicamCameraHandle cameraToArm() { return currentCamera(); }

    /// Reports that the camera couldn't be connected. If this fails repeatedly for the same reason, it is
    /// reported only once.
    void reportConnectError(const QString& title, const QString& text);
    void clearConnectError() { m_connectError.clear(); }

private:
    CameraServices& m_services;
    QString m_displayName;
    QString m_connectError;
    int m_lastTabIndex = -1;
    QString m_lastSelectedFeature;
    bool m_networkSettingsPending = false;

    DeviceDriver::SourceLock m_sourceLock;
};
