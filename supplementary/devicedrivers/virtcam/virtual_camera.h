#pragma once

#include "supplementary/devicedrivers/virtcam/camera_config.h"
#include "supplementary/devicedrivers/virtcam/host.h"
#include "supplementary/devicedrivers/virtcam/picture_writer.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

namespace VirtualCamera {

/// One camera that plays a video file. Its owner's thread opens, changes and closes it;
/// `recordFrame` runs on the host's acquisition thread, `stop` on any.
class Camera {
public:
    explicit Camera(const Host& host);

    CameraConfig config() const;
    /// Tells the user when the configuration can't be used: then there are no frames.
    void setConfig(const CameraConfig& config);
    /// The defaults, as the user changes them; false when the user cancels.
    bool setUp(QWidget* parent);
    /// True when the user accepted. Without a screen nobody does.
    bool showDialog(QWidget* parent, bool readOnly);

    /// Describes the frames in the host's block.
    void describe(StreamingDeviceInfo& info);
    /// Whether the host was told another format last.
    bool hasNewFormat() const;
    /// Tells it when it was.
    void tellNewFormat();
    std::string errorText() const;

    /// The host has buffers for frames as last described.
    void prepare();
    /// Waits until the next frame is due and writes it into one of the two buffers, whose
    /// index it gives. The answer is that of `sdRecordFrame`.
    int recordFrame(void* const* buffers, int& index);
    /// Ends the wait; there are no frames until the camera is prepared again.
    void stop();

private:
    using Milliseconds = std::chrono::time_point<std::chrono::steady_clock, std::chrono::milliseconds>;
    using Period = std::chrono::duration<double, std::milli>;

    /// The open file with all that depends on it.
    struct Source {
        Source(const std::string& path, const CameraConfig& config);

        AviSource file;
        FrameFormat format;
        PictureWriter writer;
        Period period;
    };

    /// Raises a `Problem` when the configuration can't be used.
    static std::unique_ptr<Source> open(const CameraConfig& config);
    void use(const CameraConfig& config, std::unique_ptr<Source> source);

    FrameFormat format() const;
    bool writeNextPicture(void* buffer);
    /// Both answer false when the camera was stopped.
    bool awaitTurn(std::unique_lock<std::mutex>& lock);
    bool skipTurn(std::unique_lock<std::mutex>& lock);

    const Host m_host;
    /// Why the host's latest configuration couldn't be used. For the owner's thread.
    std::string m_toldProblem;

    std::atomic<bool> m_isStopped = false;
    /// Also when another source is used.
    std::condition_variable m_stopped;

    mutable std::mutex m_mutex;
    // All below is guarded by `m_mutex`, which is never held while a file is opened, a dialog
    // shown or the host asked.
    CameraConfig m_config;
    std::unique_ptr<Source> m_source;
    std::string m_errorText;
    /// What the host was told last, and what its buffers are made for.
    FrameFormat m_describedFormat;
    FrameFormat m_preparedFormat;
    bool m_isPrepared = false;
    int m_nextBuffer = 0;
    /// When the latest frame was due.
    Milliseconds m_latestTurn;
};

} // namespace VirtualCamera
