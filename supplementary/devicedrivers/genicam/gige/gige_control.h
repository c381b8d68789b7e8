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

/// Keeps control of one GigE Vision camera. At each heartbeat, a thread of this class reads from the camera
/// who controls it. This keeps the camera from forgetting us, regains control after another program has
/// released it, and shows when the camera is lost. In that case, the thread closes the `GigePort`, so that
/// other threads stop waiting for the camera's replies.
///
/// This thread sends only the heartbeats. All other requests are sent by the threads that need the replies,
/// directly through the port.
class GigeControl : public QObject {
    Q_OBJECT

public:
    /// `accessMode` is the access mode from `GigeConfig`.
    GigeControl(std::shared_ptr<GigePort> port, std::uint32_t accessMode, CameraServices& services);
    /// Releases control of the camera.
    ~GigeControl() override;

    /// Requests control of the camera, unless access is read-only. If the camera rejects this, it may still
    /// provide its description, so the next heartbeat reports the error. Throws `NoResponseException` if the
    /// camera doesn't respond.
    void acquire();
    /// Starts sending heartbeats.
    void start();
    /// Stops sending heartbeats, without waiting for a reply to the last one.
    void stop();
    void setHeartbeat(std::chrono::milliseconds interval);
    /// Sets whether the camera is sending pictures. If it then forgets that we control it, it has stopped,
    /// and counts as lost.
    void setStreaming(bool isStreaming) { m_isStreaming = isStreaming; }
    /// Returns true if we only receive pictures, while another program controls the camera.
    bool isReadOnly() const;

signals:
    /// The camera is lost. Its port has been closed, and the heartbeat thread ends.
    void sigStartReconnect();

private:
    using Clock = std::chrono::steady_clock;

    void run();
    /// Returns false if the camera is lost.
    bool sendHeartbeat();
    void updateAccessMode(std::uint32_t held);
    void setCameraTimeout();

    const std::shared_ptr<GigePort> m_port;
    const std::uint32_t m_accessMode;
    CameraServices& m_services;
    std::atomic<bool> m_isStreaming = false;
    /// Whether the camera accepted the last request for control. Heartbeat thread only.
    std::optional<bool> m_isAcquired;
    /// The last timeout written to the camera, in milliseconds. 0: none.
    std::uint32_t m_cameraTimeout = 0;

    std::mutex m_mutex;
    std::condition_variable m_changed;
    // Protected by `m_mutex`.
    std::chrono::milliseconds m_interval{1000};
    bool m_isIntervalNew = false;
    bool m_isEnding = false;

    std::thread m_thread;
};
