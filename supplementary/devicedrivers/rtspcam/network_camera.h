#pragma once

#include "supplementary/devicedrivers/common/device.h"
#include "supplementary/devicedrivers/common/frame_producer.h"
#include "supplementary/devicedrivers/common/general_control.h"
#include "supplementary/devicedrivers/common/host_buffer_filler.h"
#include "supplementary/devicedrivers/rtspcam/camera_config.h"
#include "supplementary/devicedrivers/rtspcam/camera_session.h"

#include <deque>
#include <mutex>
#include <optional>

/// One network camera of the program. Its frames are handed over to the host as the camera compressed them,
/// each in a record (`CompressedFrame`). The compression filter ccdata stores the records, and the conversion
/// filter h264cvt decodes them.
///
/// A `CameraSession` provides the frames. It communicates with the camera through the classes in rtsp/. The
/// classes in reception/ put the frames together from the camera's packets.
class NetworkCamera : public DeviceDriver::Device,
                      public DeviceDriver::FrameProducer,
                      public DeviceDriver::HostBufferFiller,
                      public DeviceDriver::GeneralControl {
public:
    using Device::Device;

    void getConfig(void* block) const override;
    void setConfig(const void* block) override;
    /// Lets the user enter the settings of a new camera. Returns false if the user cancels.
    bool setUp(QWidget* parent);
    int showDialog(QWidget* parent, StreamingDeviceInfo& info) override;
    void describe(StreamingDeviceInfo& info) const;
    /// Returns 1, which makes the host restart a live acquisition for each recording, so that the recording
    /// begins with a key frame. The host may skip the restart if it already has a key frame.
    int flags() const override { return 1; }

    void notify(DeviceDriver::Notification notification) override;
    void prepareRecord(const Common::DataTypeHandle& type, bool liveOnly) override;
    Common::FrameHandle recordFrame(bool liveOnly) override;
    void prepareRecord(void* const* buffers, bool liveOnly) override;
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) override;
    void stop() override { m_session.frames().wake(); }
    void endRecord() override;

    int generalControl(int request, const Arguments& arguments) override;

private:
    struct Record {
        Common::BufferHandle bytes;
        std::uint64_t time;
    };

    bool editConfig(QWidget* parent);
    /// Makes the host store the settings without the password. Only settings from older programs contain one.
    void removePasswordFromConfig();
    IpCameraConfig config() const;
    CameraSession::Settings sessionSettings() const;
    void prepare(bool liveOnly);
    std::optional<Record> nextRecord(bool liveOnly);
    Common::BufferHandle makeRecord(const FrameQueue::Entry& entry);

    mutable std::mutex m_mutex;
    // Protected by `m_mutex`.
    IpCameraConfig m_config;
    int m_revision = 0;
    /// The latest records, for `generalControl`. The last one has the number `m_counter` - 1.
    std::deque<Common::BufferHandle> m_cache;
    std::uint64_t m_counter = 0;

    // Set while the camera is being prepared. After that, acquisition thread only.
    Common::DataTypeHandle m_type;
    std::uint64_t m_maxRecordSize = 0;
    int m_nextBuffer = 0;
    bool m_isWaitingForKeyFrame = false;
    bool m_isOversizeReported = false;
    bool m_isLiveOnly = false;
    bool m_isLossReported = false;

    /// Main thread only.
    bool m_isPasswordRemoved = false;

    CameraSession m_session{host()};
};
