#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/common/embedded_dialog.h"
#include "supplementary/devicedrivers/common/frame_producer.h"
#include "supplementary/devicedrivers/common/general_control.h"
#include "supplementary/devicedrivers/common/host_buffer_filler.h"
#include "supplementary/devicedrivers/genicam/driver/frame_format.h"
#include "supplementary/devicedrivers/genicam/driver/missing_camera_search.h"
#include "supplementary/devicedrivers/genicam/genicam_camera_manager.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"
#include "supplementary/devicedrivers/genicam/genicam_stream.h"

#include <QObject>
#include <QPointer>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

/// One GigE Vision or USB3 Vision camera of the program. The camera's manager finds it and connects to it.
/// This class does everything that doesn't depend on the transport: it keeps the configuration, describes the
/// format of the pictures, and searches for the camera whenever it is missing. The driver baslercam derives
/// its cameras from this class.
class GenicamDriverContext : public DeviceDriver::Device,
                             public DeviceDriver::HostBufferFiller,
                             public DeviceDriver::FrameProducer,
                             public DeviceDriver::EmbeddedDialog,
                             public DeviceDriver::GeneralControl,
                             public CameraServices {
public:
    using MakeManager = std::function<std::shared_ptr<GenicamCameraManager>(CameraServices&)>;
    GenicamDriverContext(const DeviceDriver::Host& host, MakeManager makeManager);
    ~GenicamDriverContext() noexcept(false) override;

    /// Returns false if the user hasn't chosen a camera for a new device.
    bool open(const DeviceDriver::OpenParameters& parameters);

    void getConfig(void* block) const override;
    void setConfig(const void* block) override;
    int showDialog(QWidget* parent, StreamingDeviceInfo& info) override;
    QWidget* embedDialog(bool recreate) override;

    int bufferCount() const override { return hostBufferCount; }
    void prepareRecord(void* const* buffers, bool liveOnly) override;
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) override;
    void prepareRecord(const Common::DataTypeHandle& dataType, bool liveOnly) override;
    Common::FrameHandle recordFrame(bool liveOnly) override;
    void stop() override;
    void endRecord() override;

    int generalControl(int request, const Arguments& arguments) override;

    void logToHost(Severity severity, const QString& title, const QString& text) override;
    void logVerbose(const QString& text) override;
    const GenicamSettings& settings() const override { return m_settings; }
    std::uint64_t hostTime() override { return host().currentTime(); }
    bool hasMemoryForFrames() override { return host().hasMemoryForFrames(); }
    bool isDriverOpenFinished() const override { return m_isOpen; }
    int streamingDeviceId() const override { return m_streamingDeviceId; }
    GenicamConfigBlock& config() override { return m_config; }
    bool notifyConfigChanged(bool renewWidget) override;
    GenICamOptionsWidget* optionsWidget() const override { return m_optionsWidget; }

protected:
    /// Disconnects the camera. Derived classes must call this first in their destructors, because other
    /// threads use the services of this object until then.
    void releaseCamera();
    const GenicamConfigBlock& config() const { return m_config; }
    GenicamCameraManager& manager() const { return *m_manager; }
    const FrameFormat& format() const { return m_format; }

    /// Returns the cameras that reply quickly. If there are none, waits for all others.
    QStringList findCameras() const;
    /// Throws a `Problem` with the reason if there are no cameras for a new device. Returns false if the user
    /// already knows the reason.
    virtual bool checkForNewCameras();
    virtual DeviceDriver::Problem missingCameraProblem() const;
    /// Returns the next frame in hand-over mode. Called on the host's acquisition thread.
    GenicamStream::ReceivedFrame waitForFrame(std::chrono::milliseconds timeout);

private:
    static constexpr int hostBufferCount = 10;
    /// The state of the connection to the camera.
    struct CameraState {
        bool isConnected = false;
        /// Why the camera isn't connected. Empty if the reason is unknown.
        QString reason{};
        /// Empty if the program can't use the camera's pictures.
        std::optional<FrameFormat> format{};

        bool isUnusable() const { return isConnected && !format; }
    };

    // The camera
    bool isCameraChosen() const { return *m_config.cameraIdentifier != 0; }
    CameraState cameraState() const;
    /// Reads the current format from the camera, and returns the new state.
    CameraState refreshCameraState();
    void connectConfiguredCamera();
    void loadStartupUserSet();
    /// Returns false if the user canceled.
    bool chooseCamera();

    // Disconnection and reconnection
    QString missingCamera() const;
    bool connectMissingCamera();
    bool hasHadPowerSince(std::chrono::steady_clock::time_point time) const;
    void reportConnectionLoss();
    void callGuarded(const std::function<void()>& function) noexcept;

    void reportUnusableFormat();
    void reportStartError(Severity severity, const QString& title, const QString& text);
    DeviceDriver::Problem reportMissingCamera(Severity severity);
    void checkFormat();
    void checkReadiness();
    template <typename Prepare>
    void arm(Prepare prepare);
    template <typename Frame, typename Take>
    Frame takeFromStream(Take take);

    const MakeManager m_makeManager;
    const GenicamSettings m_settings;
    const int m_streamingDeviceId;
    std::atomic<bool> m_isOpen = false;

    // Main thread only.
    GenicamConfigBlock m_config;
    /// The format that the host knows.
    FrameFormat m_format;
    /// The state when the camera was last queried. It may have been disconnected since then.
    CameraState m_lastState;
    /// When the camera last reported its format.
    std::optional<std::chrono::steady_clock::time_point> m_lastResponse;
    bool m_isNew = false;
    bool m_isDialogShown = false;
    bool m_isArmed = false;
    bool m_hasReportedConnectionLoss = false;
    /// The last reported reason why the camera couldn't be started.
    QString m_reportedStartError;

    std::mutex m_stopMutex;
    std::condition_variable m_stopped;

    /// Receives calls that are queued for the main thread.
    QObject m_mainThread;
    std::shared_ptr<GenicamCameraManager> m_manager;
    /// The settings page that was created last. The host or its dialog may delete it.
    QPointer<GenICamOptionsWidget> m_optionsWidget;
    MissingCameraSearch m_search;
};
