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
/// Main thread only, except for functions whose comment names other threads. Finding a camera and connecting
/// to it can take seconds. The main thread continues to process events in the meantime, except for user input
/// (see `runProcessingEvents`), so that the pictures of other cameras don't freeze.
class GenicamCameraManager : public QObject {
    Q_OBJECT

public:
    /// Manufacturer, model, version, one more line, the camera's and the computer's address, and the
    /// version of the standard. Empty: not known.
    using DeviceInformation = std::array<QString, 7>;

    explicit GenicamCameraManager(CameraServices& services);
    ~GenicamCameraManager() override;

    // The cameras there are

    struct SearchOptions {
        /// The identifier or serial number of a camera: once that one has answered, the others aren't waited
        /// for. Empty: all are looked for.
        QString wanted{};
        /// Nor are cameras that take their time to answer.
        bool skipsSlowCameras = false;
    };
    /// Their identifiers, and on request the names that people know them by, in the same order. From
    /// any thread.
    virtual QStringList deviceList(QStringList* displayNames, const SearchOptions& options) = 0;
    QStringList deviceList(QStringList* displayNames = nullptr) { return deviceList(displayNames, {}); }
    struct Identity {
        QString manufacturer, model, serial;
    };
    /// Of one that `deviceList` has found last.
    virtual Identity identity(const QString& identifier) = 0;

    // The one in use. `settings` is the transport's part of the configuration block, `GigeConfig`
    // or `U3VConfig`, or null for the block's own.

    /// Null: it can't be connected, and the person knows why. An empty identifier lets go of the
    /// current one.
    virtual GenicamCameraHandle connectCamera(const QString& identifier, const void* settings) = 0;
    /// Anew, with other settings.
    virtual GenicamCameraHandle reconnectCamera(const QString& identifier, const void* settings) = 0;
    /// Null: none. From any thread.
    virtual GenicamCameraHandle currentCamera() const = 0;
    virtual QString currentIdentifier(DeviceInformation* deviceInformation = nullptr) const = 0;
    /// Stores a name that isn't empty, and returns what is stored.
    const QString& displayName(const QString& name);

    // What GigE Vision alone has; the others ignore it.

    virtual void forceIP(const QString& address, const QString& subnet, std::uint64_t key) = 0;
    virtual void multicast(const QString& address, const QString& port) = 0;

    /// The camera is looked for and connected anew.
    virtual void forceReconnection(const QString& identifier) = 0;
    /// A dialog or page was made: its signals lead here.
    virtual void settingsDialogCreated(bool created) = 0;

    virtual bool isGigeVision() const { return false; }
    virtual bool isUsb3Vision() const { return false; }
    /// Returns true for cameras of the driver baslercam, which can have either transport. The settings page
    /// then leaves out the settings of the transport and some features.
    virtual bool isPylon() const { return false; }
    /// The largest transfer that the camera's transport takes, in bytes; 0: it knows none.
    virtual int cameraBufferSize() const { return 0; }

    // Acquisition

    /// False while the camera is lost.
    virtual bool canStartStreaming() const { return true; }
    /// Into buffers of the host.
    virtual bool prepareRecord(void** hostBuffers, int count, int frameSize);
    /// Into frames that are handed over.
    virtual bool prepareRecordEx(const Common::DataTypeHandle& dataType);
    virtual bool endRecord();
    virtual void reconnect(const QString& /*identifier*/, bool /*addressChanged*/) {}
    /// Ends the wait for a frame, and those to come until the camera is armed anew. From any thread.
    virtual void notifyStop();
    /// Keeps the camera from being changed while the host asks for a frame. False: it is being changed now.
    /// From the host's acquisition thread.
    bool setRecordFrameInProgress(bool inProgress);
    /// What the main thread's events want to start then must wait.
    bool isChangingCamera() const { return m_sourceLock.isSourceChanging(); }

    CameraServices& services() const { return m_services; }
    void logToHost(CameraServices::Severity severity, const QString& title, const QString& text);
    /// Why the camera couldn't be connected the last time; empty: it could. In the main thread.
    const QString& connectError() const { return m_connectError; }
    bool isDriverOpenFinished() const { return m_services.isDriverOpenFinished(); }
    bool streamingDebugEnabled() const { return m_services.settings().streamingDebug; }

    /// The tab of the page that was shown last; -1: none yet.
    int lastTabIndex() const { return m_lastTabIndex; }
    void setLastTabIndex(int index) { m_lastTabIndex = index; }
    /// The one that was chosen there; empty: none yet.
    const QString& lastSelectedFeature() const { return m_lastSelectedFeature; }
    void setLastSelectedFeature(const QString& name) { m_lastSelectedFeature = name; }
    /// An address was typed and not yet applied.
    bool networkSettingsPending() const { return m_networkSettingsPending; }
    void setNetworkSettingsPending(bool pending) { m_networkSettingsPending = pending; }
    /// -1: none
    std::int64_t startupUserSet() const;
    void setStartupUserSet(std::int64_t userSet);

    // The cameras in use in this process. The drivers genicam and baslercam share this list, so that no
    // camera is opened twice. It contains the settings of each GigE Vision camera, and null for USB3 Vision
    // cameras. Thread-safe.

    static void registerCameraInUse(const QString& identifier, GigeConfig* settings);
    static void unregisterCameraInUse(const QString& identifier);
    static bool isCameraInUse(const QString& identifier);
    /// Of the cameras that this manager lists.
    virtual bool isInUse(const QString& identifier) const { return isCameraInUse(identifier); }
    static std::map<QString, GigeConfig*> camerasInUse(bool usb3VisionOnly);

signals:
    /// It was armed, or its acquisition has ended.
    void sigCameraStateChanged(bool isArmed);
    /// It is lost: `canStartStreaming` is false until it is connected again.
    void sigCameraDisconnected();

public slots:
    /// The camera in use doesn't answer any more.
    virtual void onStartReconnectThread(QString cameraIdentifier, bool isStartingUp) = 0;

protected:
    /// Must exist while the camera or its stream is being replaced. Ends the acquisition thread's wait for a
    /// frame, and keeps it from fetching another one until the replacement is complete.
    struct CameraChange : DeviceDriver::SourceLock::SourceChange {
        explicit CameraChange(GenicamCameraManager& manager)
            : DeviceDriver::SourceLock::SourceChange(manager.m_sourceLock, [&] { manager.notifyStop(); }) {}
    };

    /// The one in use, with the settings that it needs before.
    virtual GenicamCameraHandle cameraToArm() { return currentCamera(); }

    /// The same failure again and again is told once.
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
