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
/// The open device is a `CaptureSource`. The main thread only changes it during a `SourceChange`, which keeps
/// the acquisition thread from using it.
class DirectShowDevice : public DeviceDriver::Device, public DeviceDriver::HostBufferFiller {
public:
    explicit DirectShowDevice(const DeviceDriver::Host& host);

    /// Without stored settings the user sets the camera up; he also decides about a device that can't
    /// be used. False when he gives up.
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
    /// Whether the user has accepted the changed settings.
    bool editSettings(QWidget* parent, bool isNew);
    void openSource();
    /// For frames of `m_preparedFormat`.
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

    // The main thread's own
    std::optional<FrameFormat> m_describedFormat;
    bool m_isDialogOpen = false;
    /// Calls for it that outlive the device are dropped.
    QObject m_mainThread;

    /// Ends the wait for a picture.
    Common::WakeUpEvent m_wakeUp;
    DeviceDriver::SourceLock m_sourceLock;

    mutable std::mutex m_mutex;
    // Guarded by `m_mutex`.
    StoredConfig m_config;
    std::string m_shownProblem;

    // The acquisition thread's own while it fetches, else the main thread's in a `SourceChange`.
    std::unique_ptr<CaptureSource> m_source;
    /// It has failed: nothing more comes before it is back.
    bool m_isSourceUnavailable = false;
    /// What the host's buffers are made for, while frames are wanted.
    std::optional<FrameFormat> m_preparedFormat;
    std::optional<PictureConverter> m_converter;
    MissingPictures m_missing{host()};
    bool m_hasBegun = false;
    int m_nextBuffer = 0;

    std::atomic<bool> m_isRecorded = false;
};

} // namespace DirectShow
