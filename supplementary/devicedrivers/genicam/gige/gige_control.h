#pragma once

#include "supplementary/devicedrivers/genicam/camera_services.h"
#include "supplementary/devicedrivers/genicam/gige/gige_port.h"

#include <QObject>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

/// Keeps control of one GigE Vision camera. At each heartbeat, a thread of this class asks the camera who
/// controls it. This keeps the camera from forgetting us, regains control after another program has released
/// it, and shows when the camera is lost. In that case, the thread closes the `GigePort`, so that other
/// threads stop waiting for the camera's replies.
///
/// This thread sends only the heartbeats. All other requests are sent by the threads that need the replies,
/// directly through the port.
class GigeControl : public QObject {
    Q_OBJECT

public:
    /// `accessMode` as in `GigeConfig`.
    GigeControl(std::shared_ptr<GigePort> port, std::uint32_t accessMode, CameraServices& services);
    /// Lets go of the camera.
    ~GigeControl() override;

    /// Without control the camera may still show its description: a refusal is told with the next
    /// heartbeat. Who only watches asks for none. Raises `NoResponseException`.
    void acquire();
    /// The heartbeats begin.
    void start();
    /// They end, whatever the camera still has to say to the last one.
    void stop();
    void setHeartbeat(std::chrono::milliseconds interval);
    /// A camera that sends pictures is lost, too, when it forgets us: it has stopped.
    void setStreaming(bool isStreaming) { m_isStreaming = isStreaming; }
    /// Others control the camera, we only watch.
    bool isReadOnly() const;

signals:
    /// The camera is lost: its port is closed, and this thread ends.
    void sigStartReconnect();

private:
    using Clock = std::chrono::steady_clock;

    void run();
    /// False: the camera is lost.
    bool sendHeartbeat();
    void updateAccessMode(std::uint32_t held);
    void setCameraTimeout();

    const std::shared_ptr<GigePort> m_port;
    const std::uint32_t m_accessMode;
    CameraServices& m_services;
    std::atomic<bool> m_isStreaming = false;
    /// The thread's own: what the camera said last.
    std::optional<bool> m_isAcquired;
    /// What the camera was told last; 0: nothing.
    std::uint32_t m_cameraTimeout = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Guarded by `m_mutex`.
    std::chrono::milliseconds m_interval{1000};
    bool m_isIntervalNew = false;
    bool m_isEnding = false;

    std::thread m_thread;
};
