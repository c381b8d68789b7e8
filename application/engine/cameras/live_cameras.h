#pragma once

#include "application/engine/cameras/acquire.h"
#include "application/engine/cameras/camera_manager.h"

#include <QTimer>

#include <functional>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace Ostrel {

class OperationManager;

/// Runs the live acquisitions, as a part of the `OperationManager`. Main thread only.
///
/// `updateAcquisitions` decides which cameras acquire: those that a window shows and those being recorded.
/// Cameras that fail to start are tried again every few seconds. Only `RecordingControl` and
/// `OperationManager::stop` start or stop cameras directly.
///
/// Code that needs a camera to be stopped for a while, for a dialog or a change, calls
/// `OperationManager::suspendAcquisition`, or `CameraServices::suspendAcquisition` if it hosts modules.
class LiveCameras {
public:
    /// Keeps cameras from acquiring as long as this object exists, even if a window shows them or a recording
    /// needs them.
    class Suspension {
    public:
        /// Key 0 stands for all cameras, including those added later.
        Suspension(LiveCameras& live, std::set<CameraKey> cameras);
        /// Starts the cameras that should be acquiring now.
        ~Suspension();
        Suspension(const Suspension&) = delete;
        Suspension& operator=(const Suspension&) = delete;

    private:
        friend LiveCameras;
        LiveCameras& m_live;
        const std::set<CameraKey> m_cameras;
    };

    explicit LiveCameras(OperationManager& manager);
    ~LiveCameras();
    LiveCameras(const LiveCameras&) = delete;
    LiveCameras& operator=(const LiveCameras&) = delete;

    using StartCallback = std::function<void(const std::set<CameraKey>& started)>;
    /// Sets the function that makes the recording a receiver of the cameras that have started. It is called
    /// before their first frame.
    void setStartCallback(StartCallback callback) { m_startCallback = std::move(callback); }

    /// Key 0 stands for any camera.
    bool isAcquiring(CameraKey camera) const;
    /// Returns null if the camera isn't acquiring.
    boost::shared_ptr<FrameSource> acquisition(CameraKey camera) const;
    /// Returns true if a recording that starts now would get a key frame of this camera, so that it can
    /// decode the next frame.
    bool hasKeyFrame(CameraKey camera) const;
    std::set<CameraKey> acquiring() const { return keysOf(m_acquisitions); }

    /// Removes the receiver, also if the camera is being stopped.
    void removeFrameListener(CameraKey camera, NotifyCameraFrame* receiver);

    /// Starts these cameras, except those that are already acquiring or suspended. Keys that don't belong to
    /// a live camera are ignored. Returns false if a camera didn't start; the others run. The reason is then
    /// shown, unless `quiet` is true. Must not be called while `isBusy`.
    bool start(const std::set<CameraKey>& cameras, bool forRecording, bool quiet = false);
    /// Stops these cameras, and waits until no more frames are requested from their drivers.
    void stop(const std::set<CameraKey>& cameras);
    /// Returns true while cameras are being started or stopped. Events may be processed in the meantime,
    /// because some drivers process events while they start, and `Acquire::wait` does so while a driver is
    /// slow to stop. Code that runs in such an event must not start cameras or a recording, but pass that to
    /// `postponeAction`.
    bool isBusy() const { return m_stoppedDuringStart || m_isStopping; }
    /// Runs `action` once the cameras that are being started or stopped are done. Call it only while
    /// `isBusy`: otherwise the action waits for the next start or stop.
    void postponeAction(std::function<void()> action);

    /// Starts the cameras that should acquire, and stops the others. A camera should acquire if it is being
    /// recorded or, unless the program is in the review perspective, if a window shows it. Postponed while
    /// `isBusy`.
    void updateAcquisitions(bool quiet);
    /// Ensures that no more cameras are started.
    void close() {
        m_isClosed = true;
        m_postponedActions.clear();
    }

private:
    bool isSuspended(CameraKey camera) const;
    void runPostponedActions();

    struct Acquisition {
        CameraHandle camera;
        boost::shared_ptr<Acquire> frames;
    };

    OperationManager& m_manager;
    StartCallback m_startCallback;
    std::map<CameraKey, Acquisition> m_acquisitions;
    /// Acquisitions that are being stopped, until their drivers have returned.
    std::list<Acquisition> m_ending;
    std::set<const Suspension*> m_suspensions;
    /// Cameras that failed to start. `m_retry` tries them again.
    std::set<CameraKey> m_failedCameras;
    QTimer m_retry;
    /// While cameras are being started: those whose drivers are armed.
    std::set<CameraKey> m_prepared;
    /// Set only while cameras are being started: those that were stopped by an event in the meantime.
    std::optional<std::set<CameraKey>> m_stoppedDuringStart;
    bool m_isStopping = false;
    std::vector<std::function<void()>> m_postponedActions;
    bool m_isClosed = false;
};

} // namespace Ostrel
