#pragma once

#include "supplementary/devicedrivers/baslercam/pylon_driver_config.h"
#include "supplementary/devicedrivers/genicam/camera_clock.h"
#include "supplementary/devicedrivers/genicam/driver/genicam_driver_context.h"

#include <atomic>
#include <chrono>

/// One camera of the program that was set up under pylon. It differs from other GenICam cameras in its
/// settings (`PylonDriverConfig`) and its short queue of waiting frames. Also, the time of its frames comes
/// from the camera's clock (`CameraClock`) without a setting for this. Where its settings page has to differ,
/// the page checks `GenicamCameraManager::isPylon`.
class PylonDriverDevice : public GenicamDriverContext {
public:
    explicit PylonDriverDevice(const DeviceDriver::Host& host);
    ~PylonDriverDevice() noexcept(false) override;

    void getConfig(void* block) const override;
    void setConfig(const void* block) override;

    int bufferCount() const override { return hostBufferCount; }
    void prepareRecord(void* const* buffers, bool liveOnly) override;
    std::optional<FilledBuffer> recordFrame(void* const* buffers, bool liveOnly) override;
    void prepareRecord(const Common::DataTypeHandle& dataType, bool liveOnly) override;
    Common::FrameHandle recordFrame(bool liveOnly) override;
    void endRecord() override;

    QList<QWidget*> addSettings(QFormLayout& form) override;

private:
    using Clock = std::chrono::steady_clock;
    static constexpr int hostBufferCount = 2;

    bool checkForNewCameras() override;
    DeviceDriver::Problem missingCameraProblem() const override;
    void reportLostFrames(std::uint64_t lostFrames);

    // The settings page can change these while the acquisition thread waits for a frame.
    std::atomic<int> m_timeout = PylonDriverConfig().timeout;
    std::atomic<bool> m_discardsPartialFrames = PylonDriverConfig().discardsPartialFrames;
    std::atomic<PylonDriverConfig::Logging> m_logging = PylonDriverConfig().logging;

    // Set before the first frame arrives. Then only used on the acquisition thread.
    CameraClock m_clock;
    int m_bufferIndex = 0;
    std::uint64_t m_reportedLostFrames = 0;
    Clock::time_point m_lastReportTime;
};
