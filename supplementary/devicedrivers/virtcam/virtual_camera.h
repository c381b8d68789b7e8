#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/common/host_buffer_filler.h"
#include "supplementary/devicedrivers/virtcam/camera_config.h"
#include "supplementary/devicedrivers/virtcam/picture_writer.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

namespace VirtualCamera {

/// A camera that plays a video file.
class Camera : public DeviceDriver::Device, public DeviceDriver::HostBufferFiller {
public:
    explicit Camera(const DeviceDriver::Host& host);

    /// Sets up a new camera with the default settings, which the user can change first. Returns false if the
    /// user cancels.
    bool setUp(QWidget* parent);
    void describe(StreamingDeviceInfo& info);

    void getConfig(void* block) const override;
    void setConfig(const void* block) override;
    int showDialog(QWidget* parent, StreamingDeviceInfo& info) override;
    int showSceneSettingsDialog(QWidget* parent) override;

    void prepareRecord(void* const* buffers, bool liveOnly) override;
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) override;
    void stop() override;

private:
    using Milliseconds = std::chrono::time_point<std::chrono::steady_clock, std::chrono::milliseconds>;
    using Period = std::chrono::duration<double, std::milli>;

    /// The open file, and everything that depends on it.
    struct Source {
        Source(const std::string& path, const CameraConfig& config);

        AviSource file;
        FrameFormat format;
        PictureWriter writer;
        Period period;
    };

    CameraConfig config() const;
    /// Throws if the configuration can't be used.
    static std::unique_ptr<Source> open(const CameraConfig& config);
    void use(const CameraConfig& config, std::shared_ptr<Source> source);
    bool runSettingsDialog(QWidget* parent, bool readOnly);

    bool hasSource() const;
    FrameFormat format() const;
    bool hasNewFormat() const;
    void notifyFormatChanged();

    bool writeNextPicture(std::unique_lock<std::mutex>& lock, void* buffer);
    void waitForFrameTime(std::unique_lock<std::mutex>& lock);
    void waitForPeriod(std::unique_lock<std::mutex>& lock);

    /// Notified when the camera is stopped or its source is replaced.
    std::condition_variable m_changed;

    mutable std::mutex m_mutex;
    // All members below are protected by `m_mutex`. The mutex is never held while opening or reading a file,
    // showing a dialog or calling the host.
    CameraConfig m_config;
    /// Shared with the acquisition thread while it reads a picture. The drive may be slow, and the source may
    /// be replaced in the meantime.
    std::shared_ptr<Source> m_source;
    /// The format last described to the host, and the format for which the host has prepared its buffers.
    std::optional<FrameFormat> m_describedFormat, m_preparedFormat;
    int m_nextBuffer = 0;
    /// The time when the latest frame was due.
    Milliseconds m_lastFrameTime;
};

} // namespace VirtualCamera
