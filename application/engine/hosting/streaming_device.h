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

/// A new device that its driver didn't open. The user has cancelled it, or the driver has told
/// the reason itself.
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

    /// Raises when the module can't be found or the device not opened: `DeviceNotCreated` for a new
    /// one without an error. `created` tells whether the driver set up a new device, `configuration`
    /// is the camera's own and may be null, and `savedInfo` is used for devices that aren't new. The
    /// wizard's device has no camera key.
    StreamingDevice(const QString& cameraName, const QString& moduleName, bool* created, int deviceIndex,
                    const QString& deviceIdentifier, const void* configuration, bool newDevice,
                    const StreamingDeviceInfo* savedInfo, Ostrel::CameraKey cameraKey);
    StreamingDevice(const StreamingDevice&) = delete;
    StreamingDevice& operator=(const StreamingDevice&) = delete;
    ~StreamingDevice();

    /// Empty when the driver's format can't be used.
    Common::DataTypeHandle dataType() const;
    StreamingDeviceInfo info() const;
    /// The driver's configuration now; empty when it gives none.
    Common::BufferHandle config() const;
    QString errorString() const;
    QStringList defaultConversionFilters() const;
    QString compressionFilterName() const;
    QString cameraName() const;
    void setCameraName(const QString& name);
    const QString& moduleName() const { return m_moduleName; }
    const QString& deviceIdentifier() const { return m_deviceIdentifier; }
    /// Live acquisition of this camera must end before any recording starts.
    bool hasFlag() const;
    /// The driver hands over frames of its own: they may go on without a copy.
    bool isFrameProducer() const { return m_driver.sdRecordFrameEx; }

    /// True when the driver's dialog changed the device.
    bool showDialog();
    /// The driver's settings widget, or null.
    QWidget* embedDialog(bool recreate);

    /// Arms the driver, ending what was armed before; false with an error text when it refuses.
    bool prepareRecord(bool liveOnly);
    /// Waits for the next frame; empty when none came. What the driver throws comes through.
    Common::FrameHandle recordFrame(bool liveOnly);
    int endRecord();
    /// From any thread; 0 when no frames come any more, though they are asked for. `valid`, which may be
    /// null, tells whether it was measured long enough.
    double measuredFrameRate(bool* valid) const;
    /// From any thread; see `FrameRateMeter`.
    bool deliversNoFrames() const;
    /// Since its last frame the driver has told the user of an error.
    bool hasReportedError() const { return m_hasReportedError; }
    void clearReportedError() { m_hasReportedError = false; }

    /// Returns true if the driver was told to stop repeatedly and hasn't returned within `stopTimeout`. The
    /// driver isn't called for this device any more. The thread inside the driver is never joined, so this
    /// object must exist as long as that thread. Thread-safe.
    bool isHung();

    /// From any thread; see `DeviceDriver::Notification`.
    int notify(int code, const Arguments& arguments = {});
    int generalControl(int request, const Arguments& arguments);

    static DeviceDriver::HostHandle makeHostHandle(const StreamingDevice* device);
    /// Null for a handle that names no device.
    static StreamingDevice* fromHostHandle(DeviceDriver::HostHandle handle);
    /// What drivers and compression filters call; see `DeviceDriver::HostRequest`.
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
    /// As `Ostrel::callModule`.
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
    /// Not yet while it is being opened: then its camera isn't there either.
    std::atomic<bool> m_isOpened = false;
    // Handed to the driver, which may keep the addresses.
    char16_t m_identifierText[256]{};
    std::array<char16_t[DeviceDriver::textBufferSize / sizeof(char16_t)], 3> m_texts{};
    std::array<std::uint8_t, 64> m_scratch{};

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    QString m_cameraName;
    QString m_errorText;
    StreamingDeviceInfo m_info{};
    Common::DataTypeHandle m_dataType;

    std::atomic<bool> m_isNotifyFailureReported = false;
    std::atomic<bool> m_isHung = false;
    std::atomic<bool> m_hasReportedError = false;

    /// The driver waits for `sdEndRecord`.
    std::atomic<bool> m_isArmed = false;
    std::mutex m_streamMutex;
    std::condition_variable m_fetched;
    // Guarded by `m_streamMutex`.
    /// `recordFrame` may ask the driver.
    bool m_isStreaming = false;
    /// It is asking: what stands below is its own then.
    bool m_isFetching = false;
    /// When the driver was first told to stop since it was asked.
    std::optional<std::chrono::steady_clock::time_point> m_stopRequestTime;

    Stream m_stream;
    std::uint64_t m_frameCounter = 0;
    bool m_wasLiveOnly = false;
    FrameRateMeter m_frameRate;
};
