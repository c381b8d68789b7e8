#pragma once

#include "application/engine/hosting/camera_services.h"
#include "application/engine/hosting/driver_functions.h"
#include "application/engine/hosting/frame_rate_meter.h"
#include "application/engine/hosting/record_buffers.h"
#include "common/system/general_exception.h"

#include <QString>
#include <QStringList>

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

class QWidget;

/// Thrown if a new device wasn't opened by its driver. Either the user has canceled, or the driver has
/// already reported the reason.
class DeviceNotCreated : public Common::GeneralException {
public:
    using GeneralException::GeneralException;
};

/// One camera's driver: its module, the open device with its format and configuration, and the frames that it
/// delivers. The thread that owns the camera creates, configures, arms and destroys the device. `recordFrame`
/// runs on the camera's acquisition thread.
///
/// Frames that the driver creates itself (`sdRecordFrameEx`) are passed on as they are. Other drivers fill
/// buffers in turn, and each image is copied out of them.
///
/// If a driver throws an exception, the call counts as failed and the user reads the exception's text. A
/// driver that doesn't return in time after it was told to stop is considered hung, see `isHung`.
class StreamingDevice {
public:
    using Arguments = std::array<DeviceDriver::Argument, 8>;
    /// How long the driver may take to return from `recordFrame` after it was told to stop.
    static constexpr std::chrono::seconds stopTimeout{10};

    /// Opens the device. Throws if the module can't be found or the device can't be opened. If the driver
    /// returns no device for a new camera, but doesn't throw either, throws `DeviceNotCreated`.
    ///
    /// `created` is set to true if the driver has set up a new device. `configuration` is the camera's stored
    /// configuration, or null. `savedInfo` is only used if `newDevice` is false. `cameraKey` is 0 in the
    /// wizard, where the camera doesn't exist yet.
    StreamingDevice(const QString& cameraName, const QString& moduleName, bool* created, int deviceIndex,
                    const QString& deviceIdentifier, const void* configuration, bool newDevice,
                    const StreamingDeviceInfo* savedInfo, Ostrel::CameraKey cameraKey);
    StreamingDevice(const StreamingDevice&) = delete;
    StreamingDevice& operator=(const StreamingDevice&) = delete;
    ~StreamingDevice();

    /// Returns null if the driver's format can't be used.
    Common::DataTypeHandle dataType() const;
    StreamingDeviceInfo info() const;
    /// Returns the driver's current configuration, or null if there is none.
    Common::BufferHandle config() const;
    QString errorString() const;
    QStringList defaultConversionFilters() const;
    QString compressionFilterName() const;
    QString cameraName() const;
    void setCameraName(const QString& name);
    const QString& moduleName() const { return m_moduleName; }
    const QString& deviceIdentifier() const { return m_deviceIdentifier; }
    /// Returns true if the live acquisition of this camera must be stopped before any recording starts.
    bool hasFlag() const;
    /// Returns true if the driver creates the frames itself, so that they can be passed on without a copy.
    bool isFrameProducer() const { return m_driver.sdRecordFrameEx; }

    /// Returns true if the device was changed in the driver's dialog.
    bool showDialog();
    /// Returns the driver's settings widget, or null.
    QWidget* embedDialog(bool recreate);

    /// Ends the previous acquisition and arms the driver. If this fails, returns false, and `errorString`
    /// returns the reason.
    bool prepareRecord(bool liveOnly);
    /// Waits for the next frame. Returns null if there is none. Propagates exceptions from the driver.
    Common::FrameHandle recordFrame(bool liveOnly);
    int endRecord();
    /// Returns 0 if frames are being requested, but none arrive any more. `valid` may be null. It is set to
    /// true if the rate was measured for long enough. Thread-safe.
    double measuredFrameRate(bool* valid) const;
    /// See `FrameRateMeter::isFrameOverdue`. Thread-safe.
    bool deliversNoFrames() const;
    /// Returns true if the driver has reported an error since its last frame.
    bool hasReportedError() const { return m_hasReportedError; }
    void clearReportedError() { m_hasReportedError = false; }

    /// Returns true if the driver was told to stop repeatedly and hasn't returned within `stopTimeout`. The
    /// driver isn't called for this device any more. The thread inside the driver is never joined, so this
    /// object must exist as long as that thread. Thread-safe.
    bool isHung();

    /// See `DeviceDriver::Notification`. Thread-safe.
    int notify(int code, const Arguments& arguments = {});
    int generalControl(int request, const Arguments& arguments);

    static DeviceDriver::HostHandle makeHostHandle(const StreamingDevice* device);
    /// Returns null if the handle doesn't refer to a device.
    static StreamingDevice* fromHostHandle(DeviceDriver::HostHandle handle);
    /// Handles the requests of drivers and compression filters; see `DeviceDriver::HostRequest`.
    static int hostCallback(int code, DeviceDriver::HostHandle host, int value, int, int, std::int64_t flag,
                            void* p1, void* p2, void* p3, int);

private:
    /// What `recordFrame` needs, as it was when the driver was armed.
    struct Stream {
        Common::DataTypeHandle dataType;
        std::size_t imageSize = 0;
        std::unique_ptr<RecordBuffers> buffers;
    };

    void open(bool newDevice, bool* created);
    /// Like `Ostrel::callModule`, but doesn't call a driver that hangs.
    template <typename Call>
    auto call(const Call& call) const;
    void readConfiguration();
    void takeConfiguration(const void* configuration);
    void applyDeviceChange(bool recreateEmbedded);
    QString driverError() const;
    void setError(const QString& text);

    std::unique_ptr<RecordBuffers> makeBuffers(std::size_t imageSize) const;
    bool arm(const Stream& stream, bool liveOnly);
    void haltStream();
    void checkForHang();
    bool beginFetching();
    void endFetching();
    Common::FrameHandle ownFrame(int mode, bool& hasTimestamp);
    Common::FrameHandle copiedFrame(int mode, bool& hasTimestamp);

    const int m_deviceIndex;
    const QString m_moduleName;
    const QString m_deviceIdentifier;
    const Ostrel::CameraKey m_cameraKey;

    DriverFunctions m_driver;
    std::unique_ptr<void, std::function<void(void*)>> m_context;
    /// False while the device is being opened, because its camera doesn't exist yet.
    std::atomic<bool> m_isOpened = false;
    // Passed to the driver, which may keep these addresses
    char16_t m_identifierText[256]{};
    std::array<char16_t[DeviceDriver::textBufferSize / sizeof(char16_t)], 3> m_texts{};
    std::array<std::uint8_t, 64> m_scratch{};

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`
    QString m_cameraName;
    QString m_errorText;
    StreamingDeviceInfo m_info{};
    Common::DataTypeHandle m_dataType;

    std::atomic<bool> m_isNotifyFailureReported = false;
    std::atomic<bool> m_isHung = false;
    std::atomic<bool> m_hasReportedError = false;

    /// True if the driver is armed, so that `sdEndRecord` must be called.
    std::atomic<bool> m_isArmed = false;
    std::mutex m_streamMutex;
    std::condition_variable m_fetched;
    // Protected by `m_streamMutex`

    /// True if `recordFrame` may call the driver.
    bool m_isStreaming = false;
    /// True while `recordFrame` is calling the driver. During that time, it uses `m_stream` and the fields
    /// after it without locking the mutex.
    bool m_isFetching = false;
    /// When the driver was first told to stop during the current call.
    std::optional<std::chrono::steady_clock::time_point> m_stopRequestTime;

    Stream m_stream;
    std::uint64_t m_frameCounter = 0;
    bool m_wasLiveOnly = false;
    FrameRateMeter m_frameRate;
};
