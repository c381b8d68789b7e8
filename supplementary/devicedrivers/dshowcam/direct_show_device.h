#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/common/host_buffer_filler.h"
#include "supplementary/devicedrivers/common/source_lock.h"
#include "supplementary/devicedrivers/dshowcam/capture_source.h"
#include "supplementary/devicedrivers/dshowcam/missing_pictures.h"
#include "supplementary/devicedrivers/dshowcam/picture_converter.h"

#include <QObject>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>

namespace DirectShow {

/// One camera of the program: a webcam, a frame grabber or any other video device. The driver uses the
/// system's interface for these devices, V4L2, directly.
///
/// The open device is a `CaptureSource`. During an acquisition, the main thread only changes it within a
/// `SourceChange`, which keeps the acquisition thread from using it.
class DirectShowDevice : public DeviceDriver::Device, public DeviceDriver::HostBufferFiller {
public:
    explicit DirectShowDevice(const DeviceDriver::Host& host);

    /// Opens a camera with stored settings. If `config` is null, the user sets up a new camera first. If the
    /// device can't be used, the user decides how to continue. Returns false if the user cancels.
    bool open(const void* config, QWidget* parent);
    void describe(StreamingDeviceInfo& info);

    void getConfig(void* block) const override;
    void setConfig(const void* block) override;
    int showDialog(QWidget* parent, StreamingDeviceInfo& info) override;
    int flags() const override;

    void prepareRecord(void* const* buffers, bool liveOnly) override;
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) override;
    void endRecord() override;
    void stop() override;

private:
    struct SourceChange;

    StoredConfig config() const;
    void setNewConfig();
    /// Returns true if the user has accepted the changes.
    bool editSettings(QWidget* parent, bool isNew);
    void openSource();
    /// Starts streaming. The source must have the format of the host's buffers.
    void startSource();
    void change(const std::function<void()>& action);
    void reconnect();
    void configurePin(QWidget* parent);
    void configureSource(QWidget* parent);

    FrameFormat format() const;
    void notifyFormatChanged();
    void showLater(const DeviceDriver::Problem& problem);

    bool canDeliver() const;
    std::optional<FilledBuffer> fetch(const DirectShowConfig& config, void* const* buffers);

    // Main thread only
    std::optional<FrameFormat> m_describedFormat;
    bool m_isDialogOpen = false;
    /// Receives calls queued for the main thread. Calls that are still queued when the device is destroyed
    /// are dropped.
    QObject m_mainThread;

    /// Ends the wait for a picture.
    Common::WakeUpEvent m_wakeUp;
    DeviceDriver::SourceLock m_sourceLock;

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    StoredConfig m_config;
    std::string m_shownProblem;

    // Used by the acquisition thread while it fetches a frame. At other times, the main thread may use these
    // members during a `SourceChange`.
    std::unique_ptr<CaptureSource> m_source;
    /// True after the source has failed. No frames are fetched until it is available again.
    bool m_isSourceUnavailable = false;
    /// The format of the host's buffers. Empty while no frames are needed.
    std::optional<FrameFormat> m_preparedFormat;
    std::optional<PictureConverter> m_converter;
    MissingPictures m_missing{host()};
    bool m_hasBegun = false;
    int m_nextBuffer = 0;

    std::atomic<bool> m_isRecorded = false;
};

} // namespace DirectShow
